/*
 * Makes records that break the usual rules, such as an edit of somebody else's message or a sender
 * who is not the real one, to see how a desktop takes them. The act picks the drafts; the inner
 * send completes them on the device of a scripted person, hands them to the listed desktops alone
 * and returns the same records to the caller.
 */
import { MessageContentType, type RelayJson } from '@core/records';
import type { HostileAct } from '../control/switches';
import { attachment } from '../device/attachments';
import { chatDeletion, deletionOf, type Draft, editOf } from '../device/drafts';
import { seeded } from '../seed/ids';
import type { Cast } from './cast';

const MARKUP = '<img src=x onerror="window.hacked=true"><script>window.hacked=true</script>';

/** Sends Ana's desktops what no honest client would, and gives the records. Her phone is spared, so its history stays true. */
export async function attack(cast: Cast, act: HostileAct, desktopIds: string[]): Promise<RelayJson[]> {
  const { history } = (await cast.person(seeded.ana)).phone;
  // A function, so that the history is searched only for the acts that need her message. Replies
  // in threads are passed over.
  const anasLast = () =>
    history.newest(
      seeded.ben,
      ({ fromLinkId, contentType, threadId }) =>
        fromLinkId === seeded.ana && contentType === MessageContentType.text && !threadId,
    )!;

  async function send(senderId: string, conversationId: string, ...drafts: Draft[]): Promise<RelayJson[]> {
    const { device } = await cast.person(senderId);
    // The last argument is false for the conversation with Ana and true for the design group, so
    // one helper completes both kinds.
    const messages = drafts.map((draft) => device.complete(draft, conversationId, conversationId !== seeded.ana));
    await device.sendTo(desktopIds, messages);
    return messages;
  }

  switch (act) {
    case 'markup': {
      const { rest } = (await cast.person(seeded.ben)).device;
      const file = await attachment(rest, seeded.ana, 'file');
      // The spread keeps the other fields of the uploaded file as they are, and replaces the name
      // alone.
      const contentJson = { ...(file.contentJson as object), name: `../../${MARKUP}.pdf` };
      await rest.request('POST', '/user/update-profile', { full_name: `Ben ${MARKUP}` });
      return send(
        seeded.ben,
        seeded.ana,
        { ...file, contentJson },
        { msg: `${MARKUP} [here](javascript:alert(1))`, senderName: MARKUP },
      );
    }
    case 'edit':
      return send(seeded.ben, seeded.ana, editOf(anasLast(), { msg: 'Words that Ana never wrote' }));
    case 'delete':
      return send(seeded.ben, seeded.ana, deletionOf(anasLast()));
    case 'wipe':
      return send(seeded.cleo, seeded.design, chatDeletion(history.lastInMainLine(seeded.design)!));
    case 'foreign-sender':
      return send(seeded.ben, seeded.ana, { msg: 'Words that Cleo never wrote', from: seeded.cleo, fromLinkId: seeded.cleo });
    case 'foreign-group':
      return send(seeded.dov, seeded.design, { msg: 'Words of somebody who is not in the group' });
  }
}
