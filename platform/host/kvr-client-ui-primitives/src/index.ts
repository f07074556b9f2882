export type { ButtonProps } from './button.tsx'
export { Button, IconButton } from './button.tsx'
export { writeClipboard } from './clipboard.ts'
export { DislikeIcon, LikeIcon, Spinner, StateDot, WarningIcon } from './glyphs.tsx'
export { ImageLightbox } from './lightbox.tsx'
export type { MenuAnchor, MenuItem } from './menu.tsx'
export { Menu } from './menu.tsx'
export { Modal } from './modal.tsx'
export { installStyles } from './styles.ts'
export type { ToastAction } from './toast.tsx'
export { Toast } from './toast.tsx'
export { Tooltip } from './tooltip.tsx'

import css from './kit.css?inline'
import { installStyles } from './styles.ts'

// Vite's `?inline` yields the CSS as a string and adds nothing to the page by itself. The text is
// therefore handed over here, once, when this module is first evaluated.
installStyles('@kestrove-ai/kvr-client-ui-primitives', 'kit', css)
