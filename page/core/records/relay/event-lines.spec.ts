/*
 * Runs `groupEventLines` over a table of event type, event data and expected text. Small builders
 * make the data for field changes, additions and role changes. One fixed viewer, 'ana', reads all
 * the lines, so the wording is from that side. A row that expects empty text stands for an event
 * that yields no line.
 */
import { groupEventLines, type KnownPeople } from './event-lines';
import { EventActionType as Action, type EventData, EventType as Type } from './events';

/**
 * 'dov' has no name here, so that row must take it from the event's own member info.
 */
const people: KnownPeople = { ownLinkId: 'ana', nameOf: (linkId) => ({ ben: 'Ben', cleo: 'Cleo' })[linkId] };
const field = (updated_fields: string): EventData => ({ action_type: Action.fieldUpdated, updated_fields });
const added = (...list: string[]): EventData => ({ action_type: Action.memberAdded, target_user_id_list: list });
const role = (updated_by: string, target_user_id: string, target_role: string) => ({ updated_by, target_user_id, target_role });

describe('groupEventLines', () => {
  // 'description,name' touches two fields yet gives one line, the one about the name. In the
  // creation rows the creator is taken out of the additions: 'ben', 'ana', 'cleo' by 'ben' leaves
  // 'You and Cleo'.
  it.each<[Type, EventData, string]>([
    [Type.groupUpdated, field('description,name'), 'Group name changed to "Design"'],
    [Type.groupUpdated, field('profile_photo'), 'Group photo changed'],
    [Type.groupUpdated, field('description'), 'Group description removed'],
    [Type.groupUpdated, field('announcement,ack_enabled'), 'Optimized view counts turned on'],
    [Type.groupUpdated, field('announcement'), ''],
    [Type.groupUpdated, added('ben'), 'Ben was added'],
    [Type.groupUpdated, added('ana'), 'You were added'],
    [
      Type.groupUpdated,
      { ...added('dov', 'ana'), group_member_info: [{ link_id: 'dov', full_name: 'Dov' }] },
      'You and Dov were added',
    ],
    [Type.groupUpdated, { action_type: Action.created }, ''],
    [Type.groupUpdated, { ...added('ana'), action_type: Action.created, updated_by: 'ana' }, 'You created the group'],
    [
      Type.groupUpdated,
      { ...added('ana', 'ben'), action_type: Action.created, updated_by: 'ana' },
      'You created the group\nBen was added',
    ],
    [
      Type.groupUpdated,
      { ...added('ben', 'ana', 'cleo'), action_type: Action.created, updated_by: 'ben' },
      'You and Cleo were added',
    ],
    [Type.groupMemberRemoved, { target_user_id_list: ['ben', 'cleo'] }, 'Ben and Cleo were removed'],
    [Type.groupMemberRemoved, { target_user_id_list: ['ben'], action_type: Action.memberBanned }, 'Ben was banned'],
    [Type.groupMemberRemoved, { target_user_id_list: ['ben', 'ana'] }, ''],
    [Type.groupMemberLeft, { target_user_id_list: ['cleo'] }, 'Cleo left'],
    [Type.groupMemberLeft, { target_user_id_list: ['ana'] }, 'You left'],
    [Type.groupMemberRoleUpdated, role('ben', 'ana', 'admin'), 'Ben made you an admin'],
    [Type.groupMemberRoleUpdated, role('ana', 'ben', 'owner'), 'You made Ben the owner'],
    [Type.groupMemberRoleUpdated, role('ana', 'ana', 'admin'), 'You are now an admin'],
    [Type.groupMemberRoleUpdated, role('ben', 'cleo', 'member'), 'Ben dismissed Cleo as admin'],
  ])('%s %j', (type, data, expected) => {
    const event = { type, data: { ...data, group_id: 'design' } };
    // The group has no description and its `ackEnabled` is false, which is what makes the rows
    // read 'removed' and 'turned on'. Joining lets one string check both the lines and their
    // order.
    expect(groupEventLines(event, { name: 'Design', ackEnabled: false }, people).join('\n')).toBe(expected);
  });
});
