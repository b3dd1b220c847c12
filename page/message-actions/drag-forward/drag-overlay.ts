import { Overlay, type OverlayRef } from '@angular/cdk/overlay';
import { ComponentPortal, DomPortalOutlet } from '@angular/cdk/portal';
import { ApplicationRef, type ComponentRef, inject, Injectable, Injector, type Type } from '@angular/core';
import { Overlays } from '@ui/overlays';
import { DragCancelMark, DragConfirmation, type DragForwardTone, DragPreview } from './drag-marks';
import type { PromptAnswer, PromptQuestion } from './drag-prompt';
import type { Caption, DropPoint } from './drag-records';

const PROMPT_ID = 'drag-forward-prompt';
const CONFIRMATION_MS = 2000;

export interface PreviewOptions {
  readonly caption: Caption;
  /** The pill stays within these; without any, within the window. */
  readonly bounds: DOMRect | null;
  /** The bubble or tile that was taken. */
  readonly sourceElement: Element | null;
}

export interface Preview {
  moveTo(point: MouseEvent): void;
  remove(): void;
}

/** What a drag draws above the page: the pill at the pointer, the question after a drop, and the word on a refusal. */
@Injectable({ providedIn: 'root' })
export class DragOverlay {
  private readonly overlay = inject(Overlay);
  private readonly overlays = inject(Overlays);
  private readonly application = inject(ApplicationRef);
  private readonly injector = inject(Injector);

  private confirmation?: OverlayRef;

  showPreview({ caption, bounds, sourceElement }: PreviewOptions): Preview {
    this.confirmation?.dispose();
    const [layer, pill] = this.float(DragPreview, 'var(--vm-z-drag)', { caption, bounds });
    const mark = sourceElement && new DomPortalOutlet(sourceElement, this.application, this.injector);
    mark?.attach(new ComponentPortal(DragCancelMark));
    return {
      moveTo: (point) => pill.setInput('point', point),
      remove: () => {
        layer.dispose();
        // Disposing of the outlet would take the bubble along.
        mark?.detach();
      },
    };
  }

  /** Shows a few words above a point for a moment, in place of earlier ones. */
  showDragForwardConfirmation(caption: Caption, tone: DragForwardTone, place: DropPoint): void {
    this.confirmation?.dispose();
    const [layer] = this.float(DragConfirmation, 'var(--vm-z-toast)', { caption, tone, place });
    this.confirmation = layer;
    setTimeout(() => layer.dispose(), CONFIRMATION_MS);
  }

  /** Asks below a point, or above one that lies low. Gives nothing when the question is declined, left alone, or withdrawn by `signal`. */
  async ask({ at, ...question }: PromptQuestion & { at: DropPoint }, signal?: AbortSignal): Promise<PromptAnswer | undefined> {
    const { DragPrompt } = await import('./drag-prompt');
    await this.overlays.dismissModal(undefined, PROMPT_ID);
    if (signal?.aborted) return undefined;
    this.confirmation?.dispose();
    const prompt = this.overlays.open<PromptAnswer>(DragPrompt, {
      id: PROMPT_ID,
      at: 'free',
      ariaLabel: 'Confirm quick action',
      inputs: { question, place: at },
    });
    signal?.addEventListener('abort', () => void prompt.dismiss());
    return (await prompt.didDismiss).data;
  }

  private float<View>(view: Type<View>, zIndex: string, inputs: object): [OverlayRef, ComponentRef<View>] {
    const layer = this.overlay.create({ positionStrategy: this.overlay.position().global() });
    layer.hostElement.style.zIndex = zIndex;
    const component = layer.attach(new ComponentPortal(view));
    for (const [name, value] of Object.entries(inputs)) component.setInput(name, value);
    return [layer, component];
  }
}
