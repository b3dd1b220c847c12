/*
 * Picks one picture for a thread and hands it to the avatar. The thumbnail is asked for only when
 * the root has one, and it wins once its address has arrived; until then the sign or the
 * conversation's picture shows.
 */
import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { messageIconOf } from '@core/messages/message-kinds';
import { addressOf, MediaType, type RelayJson } from '@core/records';
import { Avatar } from '@ui/avatar';
import { hasStoredThumb } from '../loading/media-loader';
import { AttachmentThumbPipe, sameFiles } from '../loading/media-pipes';

/** Stands for a thread: its root's thumbnail, else the sign of the root's kind, else the conversation's picture. */
@Component({
  selector: 'app-thread-picture',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, Avatar],
  styles: `
    :host {
      display: contents;
    }
    :host-context(.vm-row) app-avatar {
      grid-row: 1 / 3;
      align-self: center;
    }
  `,
  template: `
    @let thumb = hasThumb() ? (files() | attachmentThumb | async) : null;
    <app-avatar
      kind="thread"
      [size]="size()"
      [name]="conversation()?.name"
      [sign]="sign()"
      [picture]="thumb || (sign() ? null : conversation()?.avatar)"
    >
      <ng-content />
    </app-avatar>
  `,
})
export class ThreadPicture {
  /** Of a root that is not stored here, the id is enough. */
  readonly root = input.required<Partial<RelayJson>>();
  readonly conversation = input<Conversation>();
  readonly size = input<'sm' | 'md' | 'lg'>();

  /**
   * The cast adds nothing at run time: a root known by its id alone still lacks the other fields
   * when the helpers below read it.
   */
  private readonly message = computed(() => this.root() as RelayJson);
  protected readonly files = sameFiles(this.message);
  protected readonly hasThumb = computed(() => hasStoredThumb(this.message()) || !!addressOf(this.message(), MediaType.thumb));
  /**
   * A sign also holds back the conversation's picture in the template, so the avatar is never
   * given both.
   */
  protected readonly sign = computed(() => messageIconOf(this.message()));
}
