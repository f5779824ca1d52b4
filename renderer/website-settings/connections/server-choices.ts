/*
 * Works out the servers a website can be put on and words the question asked before a move.
 * Choices on another hosting carry moveTo and those on the website's own hosting do not. Handing
 * that value to serverChangeConfirmation selects the text, so the two functions depend on this
 * difference.
 */
import type { WorkspaceSnapshot } from '../../../shared/cloud/index.ts';
import { ownedCopy } from '../../language/index.ts';

type Snapshot = Pick<WorkspaceSnapshot, 'hosting' | 'hosting_servers'>;
type Choice = { id: string; label: string; moveTo?: { id: string; name: string } };

/** Where a website can live: on the servers of its own hosting, or on those of another one. */
export function serverChoices(hostingId: string, { hosting, hosting_servers }: Snapshot) {
  // These keep the order of the snapshot, while the choices on other hostings are sorted by label
  // across all their owners.
  const own: Choice[] = hosting_servers
    .filter((server) => server.hosting_id === hostingId)
    .map(({ id, name }) => ({ id, label: name }));
  const other: Choice[] = hosting
    .filter(({ id }) => id !== hostingId)
    .flatMap(({ id: owner, name: ownerName }) => {
      // A hosting without servers gives an empty list here and so adds no choice.
      const servers = hosting_servers.filter((server) => server.hosting_id === owner);
      return servers.map(({ id, name, legacy }) => {
        // Avoids a doubled name: hosting "North" with a single server "North" reads "North", while
        // its servers "Web 1" and "Web 2" read "North — Web 1" and "North — Web 2". A legacy
        // server goes by the hosting's name however many there are.
        const isHostingItself = legacy || (servers.length === 1 && name === ownerName);
        return {
          id,
          label: isHostingItself ? ownerName : `${ownerName} — ${name}`,
          moveTo: { id: owner, name: ownerName },
        };
      });
    })
    .sort((one, another) => one.label.localeCompare(another.label));
  return { own, other };
}

/** What a move takes away and what it leaves, before the person confirms it. */
export const serverChangeConfirmation = (moveTo?: { name: string }) =>
  moveTo
    ? {
        title: ownedCopy(`Move this website to ${moveTo.name}?`),
        description: ownedCopy(
          'This moves the website to another hosting and clears its verified connection and generated study documents. Connect the website again on the new server before working on it. Its chats, skills, schedules and GitHub repository stay saved. Anyone with access to that hosting will then see this website; access that came only from its current hosting ends.',
        ),
        keep: ownedCopy('Keep current hosting'),
        confirm: ownedCopy('Move website'),
      }
    : {
        title: ownedCopy('Change this website’s server?'),
        description: ownedCopy(
          'This clears the website’s verified connection and generated study documents. You must reconnect the website before studying it again. Its chats, skills and schedules stay saved.',
        ),
        keep: ownedCopy('Keep current server'),
        confirm: ownedCopy('Change server'),
      };
