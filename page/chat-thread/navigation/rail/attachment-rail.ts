import { CdkConnectedOverlay, type ConnectedPosition } from '@angular/cdk/overlay';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  signal,
  viewChild,
  viewChildren,
} from '@angular/core';
import { DragForwardService } from '@message-actions/drag-forward';
import { Icon } from '@ui/icon';
import { addOutline, chevronBackOutline, chevronForwardOutline, createOutline } from 'ionicons/icons';
import { ComposerAttachments, ComposerSession } from '../../composer';
import { MessageWindow } from '../../core';
import { ThreadReplies } from '../thread-view/thread-replies';
import { RailHover } from './rail-hover';
import { RailPreview } from './rail-preview';
import { resolveAttachmentRailScrollTarget, scrollStateOf } from './rail-rules';
import { RailTile } from './rail-tile';

/** Above the tile it leaves room for the quick actions. */
const PREVIEW_PLACES = (
  [
    { originY: 'bottom', overlayY: 'top', offsetY: 8 },
    { originY: 'top', overlayY: 'bottom', offsetY: -44 },
  ] as const
).flatMap((y) => (['center', 'start', 'end'] as const).map((x): ConnectedPosition => ({ ...y, originX: x, overlayX: x })));

/** The attachments of a thread's root as a strip of tiles, newest first, after the button that adds one. */
@Component({
  selector: 'app-attachment-rail',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CdkConnectedOverlay, Icon, RailPreview, RailTile],
  providers: [RailHover],
  host: { class: 'attachment-rail' },
  templateUrl: './attachment-rail.html',
  styleUrl: './attachment-rail.css',
})
export class AttachmentRail {
  protected readonly replies = inject(ThreadReplies);
  protected readonly hover = inject(RailHover);
  private readonly window = inject(MessageWindow);
  private readonly session = inject(ComposerSession);
  private readonly attachments = inject(ComposerAttachments);
  private readonly dragForwardService = inject(DragForwardService);

  private readonly strip = viewChild.required<ElementRef<HTMLElement>>('strip');
  private readonly tiles = viewChildren(RailTile);
  private readonly previewLayer = viewChild(CdkConnectedOverlay);

  protected readonly icons = { add: addOutline, write: createOutline, prev: chevronBackOutline, next: chevronForwardOutline };
  protected readonly previewPlaces = PREVIEW_PLACES;
  protected readonly threadAttachmentPreviewTiles = computed(() => this.window.attachmentMessages().toReversed());
  protected readonly attachmentRailAriaLabel = computed(() => {
    const count = this.threadAttachmentPreviewTiles().length;
    return `Thread attachments preview${count ? `, showing ${count} ${count === 1 ? 'item' : 'items'}` : ' is empty'}`;
  });
  protected readonly canScroll = signal(
    { prev: false, next: false },
    { equal: (a, b) => a.prev === b.prev && a.next === b.next },
  );
  protected readonly attachmentLauncherMenuVisible = signal(false);
  /** A list of at most one, so that each tile gets a card of its own, placed anew. */
  protected readonly previews = computed(() => {
    const tile = this.dragForwardService.session() ? null : this.hover.previewed();
    const row = tile && this.threadAttachmentPreviewTiles().find((row) => row().messageId === tile.messageId);
    return row ? [{ row, anchor: tile.anchor }] : [];
  });

  constructor() {
    effect(() => {
      if (this.hover.previewed() && this.previews().length === 0) this.hover.reset();
    });
    afterRenderEffect((onCleanup) => {
      const sizes = new ResizeObserver(() => this.onAttachmentRailScroll());
      for (const element of [this.strip().nativeElement, ...this.tiles().map((tile) => tile.element)]) sizes.observe(element);
      onCleanup(() => sizes.disconnect());
    });
  }

  protected onAttachmentRailScroll(): void {
    this.canScroll.set(scrollStateOf(this.strip().nativeElement));
    for (const tile of this.tiles()) if (tile.element.matches(':hover, :focus-within')) tile.followStrip();
    this.previewLayer()?.overlayRef?.updatePosition();
  }

  protected scrollThreadAttachmentRail(direction: 'prev' | 'next'): void {
    const strip = this.strip().nativeElement;
    const tiles = this.tiles().map(({ element }) => ({
      start: element.offsetLeft,
      end: element.offsetLeft + element.offsetWidth,
    }));
    strip.scrollTo({ left: resolveAttachmentRailScrollTarget(strip, tiles, direction), behavior: 'smooth' });
  }

  protected onAttachmentRailUnreadClick(): void {
    const messageId = this.replies.unreadAttachments().at(0)?.messageId;
    this.tiles()
      .find((tile) => tile.messageId() === messageId)
      ?.revealAttachmentInRail();
  }

  protected onPreviewKeydown({ key }: KeyboardEvent): void {
    if (key === 'Escape') this.hover.reset();
  }

  protected onAttachmentLauncherPrimaryClick(): void {
    this.onAttachmentLauncherMenuAction();
    void this.attachments.pickFiles();
  }

  protected onAttachmentLauncherMenuAction(): void {
    this.attachmentLauncherMenuVisible.set(false);
    this.session.activateThreadAttachmentComposer();
  }
}
