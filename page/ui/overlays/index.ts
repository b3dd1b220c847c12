export { Alerts, type AlertText } from './alerts';
export { type MenuItem, Menus } from './menus';
export { type Dismissal, OverlayHandle, type OverlayKind } from './overlay-handle';
export { type Anchor, type OverlayOptions, Overlays } from './overlays';
export { type ToastAction, Toasts } from './toasts';
