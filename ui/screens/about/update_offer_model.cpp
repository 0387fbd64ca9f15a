#include "ui/screens/about/update_offer_model.h"

namespace ui {

UpdateOfferModel::UpdateOfferModel(UpdateOfferHost::Needs needs) : host_(std::move(needs)) {
  host_.watch(this, &UpdateOfferModel::changed);
}

UpdatePopoverView UpdateOfferModel::popover() const {
  const std::optional<UpdatePopover>& shown = host_.state();
  if (!shown) return {};
  return {.open = true,
          .version = shown->offer.latest,
          .beta = shown->offer.beta,
          .canSkip = shown->canSkip,
          .hasNotes = !shown->offer.releaseNoteUrl.isEmpty()};
}

}  // namespace ui
