import { computed, Directive, effect, ElementRef, inject, input } from '@angular/core';
import {
  applyOverlayTuning,
  clearOverlayTuning,
  darkOverlayTuning,
  lightOverlayTuning,
  sampleImageLuminance,
} from './tone-overlay';

const PREFIX = 'thread-bg';

/** Paints a conversation's wallpaper, or the default one, under a wash that fits its brightness. */
@Directive({
  selector: '[appWallpaper]',
  host: {
    class: 'chat-thread-bg',
    '[class.ct-background-default]': '!url()',
    '[class.has-wallpaper]': 'url()',
    '[style.background]': 'background()',
  },
})
export class Wallpaper {
  readonly appWallpaper = input<string | null>();
  readonly isDark = input.required<boolean>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly bgToneCache = new Map<string, number>();

  protected readonly url = computed(() => wallpaperUrl(this.appWallpaper()));
  protected readonly background = computed(() => this.url() && `url("${this.url()}") no-repeat center/cover fixed`);

  constructor() {
    effect((onCleanup) => {
      const url = this.url();
      if (!url) return clearOverlayTuning(this.element, PREFIX);
      const tuningFor = this.isDark() ? darkOverlayTuning : lightOverlayTuning;
      let isWanted = true;
      onCleanup(() => (isWanted = false));
      void sampleImageLuminance(url, this.bgToneCache).then((luminance) => {
        if (isWanted) applyOverlayTuning(this.element, tuningFor(luminance), PREFIX);
      });
    });
  }
}

/** The address in a form that can't leave a quoted `url()`; null for what is no picture address. Others choose it. */
export function wallpaperUrl(address: string | null | undefined): string | null {
  if (!address || !/^(https?:\/\/|blob:|data:image\/|\/?assets\/)/i.test(address)) return null;
  return address.replace(/["\\\s]/g, encodeURIComponent);
}
