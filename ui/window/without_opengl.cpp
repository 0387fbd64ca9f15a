#include "ui/window/without_opengl.h"

#include <QOpenGLContext>

namespace ui {
namespace {

constexpr char kIntegration[] = "QT_XCB_GL_INTEGRATION";

}  // namespace

WithoutOpenGl::WithoutOpenGl()
    : applies_(!qEnvironmentVariableIsSet(kIntegration) &&
               qEnvironmentVariableIsEmpty("QT_QUICK_BACKEND")) {
  if (applies_) qputenv(kIntegration, "none");
}

void WithoutOpenGl::settle() const {
  if (!applies_) return;
  QOpenGLContext::supportsThreadedOpenGL();  // Makes Qt read the variable, once and for all.
  qunsetenv(kIntegration);
}

}  // namespace ui
