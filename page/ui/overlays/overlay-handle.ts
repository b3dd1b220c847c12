/** How an overlay ended. The kit's own roles are "escape" and "backdrop". */
export interface Dismissal<Data = unknown> {
  data?: Data;
  role?: string;
}

export type OverlayKind = 'modal' | 'popover';

/** Answers false to keep the overlay open. */
export type DismissGuard = (data: unknown, role?: string) => boolean | Promise<boolean>;

/** An open dialog or popover. Its opener gets the handle, and the component inside injects it. */
export abstract class OverlayHandle<Data = unknown> {
  abstract readonly id: string;
  abstract readonly kind: OverlayKind;
  /** Settles once the overlay is gone, however it was closed. */
  abstract readonly didDismiss: Promise<Dismissal<Data>>;
  /** Tells whether the overlay closed: its guard may refuse. */
  abstract dismiss(data?: Data, role?: string): Promise<boolean>;
  abstract setInput(name: string, value: unknown): void;
}
