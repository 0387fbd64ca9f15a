import "../common"

TsBadge {
    text: l10n.aboutReleaseBeta
    label.color: theme.warning
    color: theme.alpha(theme.warning, 0.12)
    border.color: theme.alpha(theme.warning, 0.4)
}
