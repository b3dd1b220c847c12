import {
  GROUP_TEXT_LIMITS,
  GroupCategory,
  type GroupListPage,
  isJson,
  type RestGroup,
  type RestGroupInfo,
  RESTRICTED_PRESET,
  type RestTeam,
  type Success,
} from '@core/records';
import type { GroupSettings } from '../directory/group-actions';
import type { Group, NewGroup } from '../directory/groups';
import type { Team } from '../directory/teams';
import { type Body, choiceOf, optionalTextOf, refuse, textOf, textsOf } from '../http/exchange';
import type { Services } from '../services';
import type { Api, Call } from './api';

const GROUPS_PER_PAGE = 50;
const CHANGED = { success: {} };

export function addGroupRoutes(api: Api, { groups, groupActions, preferences, storage, counts }: Services): void {
  function groupRecord(group: Group, asker: string): RestGroup {
    const flags = preferences.get(asker, 'group', group.id);
    const isMember = group.members.includes(asker);
    return {
      group_id: group.id,
      group_name: group.name,
      photo: storage.pictureUrl(group.photo),
      description: group.description,
      announcement: group.announcement,
      category: group.category,
      owner: group.owner,
      group_admin: group.owner,
      admins: group.admins,
      moderators: [],
      banned: group.banned,
      members: isMember ? groups.membersSince(group, 0).members : [],
      member_count: group.members.length,
      is_mute: flags.muted,
      preferences: flags,
      share_url: isMember ? group.shareId : '', // it would let a removed person in again
      theme: { bg_image_url: '' },
      access_preset: group.accessPreset,
      ack_enabled: group.ackEnabled,
      custom_data: JSON.stringify(group.worldId ? { quovan: { world_id: group.worldId } } : {}),
      team_id: group.teamId,
      create_time: withoutZone(group.createdAt),
      edit_time: withoutZone(group.editedAt),
    };
  }

  const change = (path: string, act: (call: Call) => void) =>
    api.route('POST', path, (call) => {
      act(call);
      return CHANGED;
    });

  api.route('GET', '/v2/group/group-list', ({ linkId, query }): Success<GroupListPage> => {
    const all = groups.of(linkId).filter(({ category }) => !query.get('category') || query.get('category') === String(category));
    const start = (Math.max(1, Number(query.get('page')) || 1) - 1) * GROUPS_PER_PAGE;
    const group_list = all.slice(start, start + GROUPS_PER_PAGE).map((group) => groupRecord(group, linkId));
    return { success: { group_list, total_page: Math.max(1, Math.ceil(all.length / GROUPS_PER_PAGE)), total_count: all.length } };
  });

  api.route('GET', '/v2/group/group-info/:shareId', ({ params }): Success<RestGroupInfo> => {
    const group = groups.withShareId(params['shareId']);
    return {
      success: {
        group_id: group.id,
        group_name: group.name,
        group_owner: group.owner,
        group_photo: storage.pictureUrl(group.photo),
        total_member: group.members.length,
        group_category: group.category,
        description: group.description,
        group_announcement: group.announcement,
      },
    };
  });

  api.route('GET', '/v2/group/group-members/:id', ({ params: { id }, query, linkId }) => {
    const group = groups.get(id);
    if (!group.members.includes(linkId)) refuse(403, 'not a member');
    return { success: groups.membersSince(group, Number(query.get('version')) || 0) };
  });

  api.route('GET', '/v2/group/:id', ({ params: { id }, linkId }) => ({ success: groupRecord(groups.get(id), linkId) }));

  api.route('POST', '/v2/group', ({ body, linkId }) => ({
    success: groupRecord(groupActions.create(newGroupOf(body, linkId)), linkId),
  }));

  api.route('PUT', '/v2/group/:id', ({ params: { id }, body, linkId }) => {
    const { ackEnabled } = groups.get(id);
    const group = groupActions.change(linkId, id, settingsOf(body));
    if (group.ackEnabled !== ackEnabled) counts.forgetGroup(id);
    return { success: groupRecord(group, linkId) };
  });

  api.route('POST', '/v2/group/add-group-member/:id', ({ params: { id }, body, linkId }) => ({
    success: { added: groupActions.add(linkId, id, textsOf(body, 'members')) },
  }));

  change('/v2/group/join-group/:shareId', ({ params, linkId }) => groupActions.join(linkId, params['shareId']));

  change('/v2/group/remove-group-member/:id', ({ params: { id }, body, linkId }) => {
    const targets = textsOf(body, 'members');
    if (targets.length === 1 && targets[0] === linkId) groupActions.leave(linkId, id);
    else groupActions.remove(linkId, id, targets);
  });

  change('/v2/group/change-role', ({ body, linkId }) => {
    const role = choiceOf(body, 'change_role', ['admin', 'member']);
    groupActions.changeRole(linkId, textOf(body, 'group_id'), textOf(body, 'target_user_id'), role);
  });

  change('/v2/group/transfer-ownership', ({ body, linkId }) => {
    groupActions.transferOwnership(linkId, textOf(body, 'group_id'), textOf(body, 'target_user_id'));
  });

  change('/v2/group/:id/ban-member', ({ params: { id }, body, linkId }) => {
    groupActions[choiceOf(body, 'action', ['ban', 'unban'])](linkId, id, textsOf(body, 'members'));
  });

  api.route('GET', '/group/:id/avatar/presigned-upload', ({ params: { id }, linkId }) => {
    groupActions.managedBy(linkId, id);
    return { url: storage.newPictureUpload((photo) => groupActions.setPhoto(linkId, id, photo)) };
  });
}

export function addTeamRoutes(api: Api, { teams, groupActions }: Services): void {
  function teamOf({ params: { id }, linkId }: Call): Team {
    const team = teams.get(id);
    return team.roles[linkId] ? team : refuse(403, 'not a member');
  }

  api.route('GET', '/v2/team/all', ({ linkId }) => ({ success: { team_list: teams.of(linkId).map(teamRecord), total_page: 1 } }));

  api.route('GET', '/v2/team/t/:id', (call) => ({ success: teamRecord(teamOf(call)) }));

  api.route('GET', '/v2/team/t/:id/members', (call) => ({
    success: { users: Object.entries(teamOf(call).roles).map(([link_id, user_role]) => ({ link_id, user_role })) },
  }));

  api.route('PUT', '/v2/team/t/:id/groups', (call) => {
    const teamId = teamOf(call).id;
    const given: unknown = call.body['groups'];
    if (!Array.isArray(given) || !given.every(isJson)) refuse(400, 'groups is no list of records');
    const made = given.map((body) => newGroupOf(body, call.linkId)).map((group) => groupActions.create({ ...group, teamId }));
    return { success: { added_groups: made.map(({ id }) => ({ group_id: id })) } };
  });

  api.route('DELETE', '/v2/team/t/:id/leave', (call) => teams.remove(call.linkId, teamOf(call).id, call.linkId));
}

function teamRecord(team: Team): RestTeam {
  return {
    team_id: team.id,
    name: team.name,
    code: team.id.slice(-6).toUpperCase(),
    description: team.description,
    created_by: team.createdBy,
    create_time: withoutZone(team.createdAt),
    edited_by: team.editedBy,
    edit_time: withoutZone(team.editedAt),
    admins: Object.keys(team.roles).filter((linkId) => team.roles[linkId] === 'admin'),
    tag_list: [],
  };
}

function newGroupOf(body: Body, owner: string): NewGroup {
  const id = textOf(body, 'group_id');
  if (!/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id)) refuse(400, 'group_id is no UUID');
  const category = choiceOf(body, 'group_category', [GroupCategory.small, GroupCategory.large]);
  return { id, owner, category, name: limitedText(body, 'group_name') || refuse(400, 'group_name is missing') };
}

function settingsOf(body: Body): GroupSettings {
  if ('group_name' in body) return { name: limitedText(body, 'group_name') || refuse(400, 'group_name is empty') };
  if ('description' in body) return { description: limitedText(body, 'description') };
  if ('announcement' in body) return { announcement: limitedText(body, 'announcement') };
  if ('access_preset' in body) return { accessPreset: choiceOf(body, 'access_preset', [RESTRICTED_PRESET, '']) };
  return typeof body['ack_enabled'] === 'boolean' ? { ackEnabled: body['ack_enabled'] } : refuse(400, 'nothing to change');
}

function limitedText(body: Body, key: keyof typeof GROUP_TEXT_LIMITS): string {
  const text = optionalTextOf(body, key) ?? '';
  return text.length <= GROUP_TEXT_LIMITS[key] ? text : refuse(400, `${key} is too long`);
}

function withoutZone(time: number): string {
  return new Date(time).toISOString().slice(0, 19);
}
