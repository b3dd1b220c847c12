import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DOCUMENT,
  type ElementRef,
  inject,
  input,
  type OnDestroy,
  type OnInit,
  viewChild,
} from '@angular/core';
import { DomSanitizer } from '@angular/platform-browser';
import { environment } from '@core/environment';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Toasts } from '@ui/overlays';
import { Playback } from '../../playback/playback';
import { buildYoutubeEmbedUrl, isPlayerOrigin } from './youtube-address';
import { YoutubePlayer } from './youtube-player';

const TOAST_MS = 3500;

/** Plays one YouTube video; another video needs another frame. */
@Component({
  selector: 'app-youtube-frame',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:message)': 'onMessage($event)' },
  styles: `
    iframe {
      display: block;
      width: 100%;
      height: 100%;
      border: 0;
      border-radius: var(--vm-r-md);
      background: #000;
    }
  `,
  template: `
    <iframe
      #frame
      title="YouTube video"
      tabindex="-1"
      allow="accelerometer; autoplay; clipboard-write; encrypted-media; fullscreen; gyroscope; picture-in-picture"
      sandbox="allow-scripts allow-same-origin allow-popups allow-popups-to-escape-sandbox"
      [src]="source()"
      (load)="player?.onFrameLoad()"
    ></iframe>
  `,
})
export class YoutubeFrame implements OnInit, OnDestroy {
  readonly videoId = input.required<string>();

  private readonly document = inject(DOCUMENT);
  private readonly sanitizer = inject(DomSanitizer);
  private readonly toasts = inject(Toasts);
  private readonly playback = inject(Playback);
  private readonly isInShell = inject(ShellBridge).isInShell;
  private readonly frame = viewChild.required<ElementRef<HTMLIFrameElement>>('frame');

  private readonly address = computed(() =>
    buildYoutubeEmbedUrl(this.videoId(), {
      isInShell: this.isInShell,
      pageAddress: this.document.location.href,
      appBaseUrl: environment.appBaseUrl,
    }),
  );
  protected readonly source = computed(() => this.sanitizer.bypassSecurityTrustResourceUrl(this.address().href));
  protected player?: YoutubePlayer;

  ngOnInit(): void {
    this.player = new YoutubePlayer({
      isPlayerPage: this.address().isPlayerPage,
      post: (message) => this.frame().nativeElement.contentWindow?.postMessage(message, '*'),
      onPlay: (player) => this.playback.started(player),
      warn: (text) => this.toasts.presentToast(text, TOAST_MS),
    });
  }

  ngOnDestroy(): void {
    this.player?.destroy();
  }

  /** Answers whether the key is one of the player's. */
  handleKey({ key }: KeyboardEvent): boolean {
    if (key.toLowerCase() !== 'f') return this.player?.handleKey(key) ?? false;
    const { fullscreenElement } = this.document;
    (fullscreenElement ? this.document.exitFullscreen() : this.frame().nativeElement.requestFullscreen()).catch(() => undefined);
    return true;
  }

  protected onMessage({ source, origin, data }: MessageEvent): void {
    const isFromPlayer = source === this.frame().nativeElement.contentWindow && isPlayerOrigin(origin, this.address());
    if (isFromPlayer) this.player?.onMessage(data);
  }
}
