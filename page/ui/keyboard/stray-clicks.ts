import type { Overlays } from '../overlays/overlays';

/** The second half of a double click is meant for what the first one hit, not for what that has opened or uncovered. */
export class StrayClicks {
  /** Where the last press fell, and what was open then. */
  private scene?: { layer: Element | null; stack: unknown };

  constructor(private readonly overlays: Overlays) {}

  /** For `mousedown`, `click` and `dblclick`, before anybody else hears of them. */
  drop(event: MouseEvent): void {
    const scene = { layer: (event.target as Element).closest('.cdk-overlay-container > *'), stack: this.overlays.stack() };
    if (event.detail > 1 && (scene.layer !== this.scene?.layer || scene.stack !== this.scene.stack)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (event.type === 'mousedown') this.scene = scene;
  }
}
