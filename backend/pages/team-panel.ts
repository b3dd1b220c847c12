import { randomUUID } from 'node:crypto';
import { GroupCategory } from '@core/records';
import type { Team, TeamRole } from '../directory/teams';
import { choiceOf, refuse, textOf } from '../http/exchange';
import { html, type Html, page } from '../http/html';
import type { Services } from '../services';
import type { Site, Visit } from './site';

const PATH = '/teams/velm-adm/velmora-auth';
const ROLES: TeamRole[] = ['member', 'guest', 'admin'];

/** The teams' admin panel. Its forms post to its own address, which carries the token. */
export function addTeamPanel({ router }: Site, { accounts, groupActions, teams, tokens }: Services): void {
  const visitorOf = ({ fields }: Visit) =>
    tokens.find('admin', fields['token'] ?? '')?.linkId ?? refuse(401, 'the link has expired');

  /** With a first group: a desktop neither lists a team without one nor offers to make one in it. */
  function create(owner: string, name: string): void {
    const { id: teamId } = teams.create(owner, name);
    groupActions.create({ id: randomUUID(), name: 'General', category: GroupCategory.small, owner, teamId });
  }

  function section(team: Team): Html {
    const form = (action: string, content: Html, person = '') =>
      html`<form method="post">
        <input type="hidden" name="action" value="${action}" /><input type="hidden" name="team" value="${team.id}" />
        ${person && html`<input type="hidden" name="person" value="${person}" />`} ${content}
      </form>`;
    const members = Object.entries(team.roles).map(
      ([linkId, role]) =>
        html`<li>
          <span>${accounts.nameOf(linkId)}</span>
          ${form('role', html`${roleChoice(role)}<button>Change</button>`, linkId)}
          ${form('remove', html`<button>Remove</button>`, linkId)}
        </li>`,
    );
    const others = accounts.all().filter(({ linkId }) => !team.roles[linkId]);
    const options = others.map(({ linkId, fullName }) => html`<option value="${linkId}">${fullName}</option>`);
    return html`<h2>${team.name}</h2>
      ${form('rename', html`<input name="name" value="${team.name}" aria-label="Name" required /><button>Rename</button>`)}
      <ul>
        ${members}
      </ul>
      ${form(
        'role',
        html`<select name="person" aria-label="Person">
            ${options}</select
          >${roleChoice('member')}<button>Add</button>`,
      )}`;
  }

  router.add('GET', PATH, (visit) => {
    const linkId = visitorOf(visit);
    const shown = teams.of(linkId).filter(({ id, roles }) => roles[linkId] === 'admin' && (visit.fields['teamId'] ?? id) === id);
    return page(
      'Your teams',
      html`<form method="post">
          <input name="name" placeholder="Name of a new team" required /><button name="action" value="create">Create</button>
        </form>
        ${shown.map(section)}`,
    );
  });

  router.add('POST', PATH, (visit) => {
    const actor = visitorOf(visit);
    const field = (name: string) => textOf(visit.fields, name);
    const person = () => accounts.get(field('person')).linkId;
    const actions = {
      create: () => create(actor, field('name')),
      rename: () => teams.rename(actor, field('team'), field('name')),
      role: () => teams.setRole(actor, field('team'), person(), choiceOf(visit.fields, 'role', ROLES)),
      remove: () => teams.remove(actor, field('team'), person()),
    };
    actions[choiceOf(visit.fields, 'action', ['create', 'rename', 'role', 'remove'])]();
    return visit.url;
  });
}

function roleChoice(current: TeamRole): Html {
  const options = [current, ...ROLES.filter((role) => role !== current)].map((role) => html`<option>${role}</option>`);
  return html`<select name="role" aria-label="Role">
    ${options}
  </select>`;
}
