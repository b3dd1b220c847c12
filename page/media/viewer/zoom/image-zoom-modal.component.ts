/*
 * Shows one picture magnified and moves it by the arithmetic in pan.ts. Loading the picture sets
 * the scale; until then it is 0, which hides the picture and makes both limits 0, so that moves
 * and wheel turns leave it centred. A pointer move sets a new target, and a chain of animation
 * frames brings the drawn position there, while the wheel shifts position and target at once. The
 * two axes are reckoned apart but share one frame.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { afterFrame, afterPointerMove, afterWheel, CENTRED, imageScaleOf, normalizePointer, panLimit } from './pan';

/** A still picture, magnified over the whole window. It follows pointer and wheel; a press or Escape closes it. */
@Component({
  selector: 'app-image-zoom-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(mousedown)': 'mouseDown($event)', '(mousemove)': 'onMouseMove($event)', '(wheel)': 'onWheel($event)' },
  styles: `
    :host {
      display: flex;
      align-items: center;
      justify-content: center;
      width: 100vw;
      height: 100vh;
      overflow: hidden;
      background: var(--vm-stage);
      cursor: zoom-out;
      user-select: none;
    }
    img {
      max-width: 100%;
      max-height: 100%;
      will-change: transform;
    }
  `,
  template: `
    <img
      #image
      alt=""
      draggable="false"
      [src]="imageSrc()"
      [style.visibility]="imageScale() ? null : 'hidden'"
      [style.transform]="'translate(' + x().translate + 'px, ' + y().translate + 'px) scale(' + imageScale() + ')'"
      (load)="initImageScaling()"
    />
  `,
})
export class ImageZoomModalComponent {
  readonly imageSrc = input.required<string>();

  private readonly handle = inject(OverlayHandle);
  private readonly container = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly image = viewChild.required<ElementRef<HTMLImageElement>>('image');

  /** Zero until the picture has loaded. */
  protected readonly imageScale = signal(0);
  protected readonly x = signal(CENTRED);
  protected readonly y = signal(CENTRED);
  /**
   * The frame that is waiting, or 0 when there is none. It keeps fast pointer moves from starting
   * several chains at once.
   */
  private animationFrameId = 0;

  constructor() {
    inject(DestroyRef).onDestroy(() => cancelAnimationFrame(this.animationFrameId));
  }

  protected initImageScaling(): void {
    const { naturalWidth, naturalHeight } = this.image().nativeElement;
    this.imageScale.set(imageScaleOf(naturalWidth, naturalHeight));
  }

  protected mouseDown(event: MouseEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    void this.handle.dismiss();
  }

  protected onMouseMove({ clientX, clientY }: MouseEvent): void {
    const { left, top, width, height } = this.container.getBoundingClientRect();
    const { maxX, maxY } = this.limits();
    this.x.update((pan) => afterPointerMove(pan, normalizePointer(clientX - left, width), maxX));
    this.y.update((pan) => afterPointerMove(pan, normalizePointer(clientY - top, height), maxY));
    this.animate();
  }

  protected onWheel(event: WheelEvent): void {
    event.preventDefault();
    const { maxX, maxY } = this.limits();
    this.x.update((pan) => afterWheel(pan, event.deltaX, maxX));
    this.y.update((pan) => afterWheel(pan, event.deltaY, maxY));
  }

  private limits(): { maxX: number; maxY: number } {
    // The offset sizes ignore CSS transforms, so the scale has to be multiplied in. A picture laid
    // out 800 wide at scale 2 in a window of 1000 may move (1600 - 1000) / 2 = 300 to either side.
    const { offsetWidth, offsetHeight } = this.image().nativeElement;
    return {
      maxX: panLimit(offsetWidth * this.imageScale(), this.container.clientWidth),
      maxY: panLimit(offsetHeight * this.imageScale(), this.container.clientHeight),
    };
  }

  private animate(): void {
    // Exact equality does come about, because afterFrame puts the picture right on its target once
    // they are 0.5 or less apart.
    const hasArrived = [this.x(), this.y()].every(({ translate, target }) => translate === target);
    if (hasArrived || this.animationFrameId) return;
    this.animationFrameId = requestAnimationFrame(() => {
      // Cleared before animate runs again, which would otherwise take this frame for a waiting one
      // and end the glide after a single step.
      this.animationFrameId = 0;
      this.x.update(afterFrame);
      this.y.update(afterFrame);
      this.animate();
    });
  }
}
