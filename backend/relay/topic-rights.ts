/*
 * Decides on subscriptions and publications from the topic's two halves, an id and a suffix,
 * together with the current directory. Nothing is remembered between calls, so a change of
 * membership counts from the next question on. Both questions end in a refusal for unlisted
 * suffixes, and group topics go through one shared membership check.
 */
import {
  canPostInGroup,
  GroupCategory,
  isJson,
  isThreadReply,
  MessageContentType,
  quoteOf,
  QuoteType,
  type RelayJson,
  splitMqttTopic,
} from '@core/records';
import { type Accounts, type Device, isPhone } from '../directory/accounts';
import { type Group, type Groups, rolesOf } from '../directory/groups';

/** Who may listen and who may speak on which topic. Whatever is not named here is refused, wildcards included. */
export class TopicRights {
  constructor(
    private readonly accounts: Accounts,
    private readonly groups: Groups,
    private readonly isInTeam: (teamId: string, linkId: string) => boolean,
  ) {}

  maySubscribe(device: Device, topic: string): boolean {
    const { id, suffix } = splitMqttTopic(topic);
    // User id means this one device, link id the account behind it. Downstream topics below
    // compare the link id, so each device of an account may listen there.
    const isOwn = id === device.userId;
    switch (suffix) {
      case 'relay/upstream':
      case 'relay/live_upstream':
        return isOwn && isPhone(device);
      case 'relay/downstream':
      case 'relay/live_downstream':
        return id === device.linkId;
      case 'inbox':
      case 'call_events':
        return isOwn;
      case 'ginbox':
        return !!this.groupOf(device, id);
      case 'read':
      case 'delivered':
      case 'typing':
        return isOwn || !!this.groupOf(device, id);
      case 'events':
        return isOwn || !!this.groupOf(device, id) || this.isInTeam(id, device.linkId);
      case 'status':
        // Open to everybody, as long as the device exists.
        return !!this.accounts.device(id);
      default:
        return false;
    }
  }

  mayPublish(device: Device, topic: string, payload: unknown): boolean {
    const { id, suffix } = splitMqttTopic(topic);
    switch (suffix) {
      case 'relay/upstream':
      case 'relay/live_upstream':
      case 'relay/downstream':
        return id === device.linkId;
      case 'relay/live_downstream':
        return id === device.userId && isPhone(device);
      case 'inbox':
        // Any existing device may be written to. `Sequences.observe` relies on this check when it
        // looks the receiver up.
        return !!this.accounts.device(id);
      case 'ginbox':
        return isJson(payload) && this.mayPost(device, id, payload as unknown as RelayJson);
      case 'read':
      case 'delivered':
      case 'typing':
        return !!this.accounts.device(id) || !!this.groupOf(device, id);
      case 'status':
        return id === device.userId;
      default:
        return false;
    }
  }

  /** A restricted group keeps its main line for owner and admins; replies, reactions and changes stay open to all. */
  private mayPost(device: Device, groupId: string, message: RelayJson): boolean {
    const group = this.groupOf(device, groupId);
    // Only large groups take publications here, so a member of another kind of group is refused,
    // as is anybody outside the group.
    if (group?.category !== GroupCategory.large) return false;
    const { quoteType } = quoteOf(message);
    const isChange = quoteType === QuoteType.edited || quoteType === QuoteType.deleted;
    const isAside = isThreadReply(message) || message.contentType === MessageContentType.reaction;
    return isChange || isAside || canPostInGroup(rolesOf(group), device.linkId);
  }

  /**
   * Gives the group only to its members, so an unknown group and a foreign one look the same to
   * callers.
   */
  private groupOf(device: Device, id: string): Group | undefined {
    const group = this.groups.find(id);
    return group?.members.includes(device.linkId) ? group : undefined;
  }
}
