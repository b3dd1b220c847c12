import { Directive, DOCUMENT, ElementRef, inject } from '@angular/core';

/** A player that starts pauses all others, in whichever column they are. */
@Directive({ selector: '[appSinglePlayback]', host: { '(play)': 'pauseOthers()' } })
export class SinglePlayback {
  private readonly player = inject<ElementRef<HTMLMediaElement>>(ElementRef).nativeElement;
  private readonly document = inject(DOCUMENT);

  protected pauseOthers(): void {
    this.document.querySelectorAll<HTMLMediaElement>('audio, video').forEach((other) => {
      if (other !== this.player) other.pause();
    });
  }
}
