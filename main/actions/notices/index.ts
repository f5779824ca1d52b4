import { randomUUID } from 'node:crypto';
import type { ActionNoticeItem, ActionNoticeRequest } from '../../../shared/bridge/index.ts';
import type { JsonObject } from '../../../shared/parsed.ts';

interface Delivery {
  /** Shows the whole list in the window. */
  publish: (notices: ActionNoticeItem[]) => void;
  /** Writes a text to the system's clipboard. */
  copy: (text: string) => void;
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');

/**
 * Hands the temporary passwords of created WordPress users to the person, and to nobody else. They are kept in
 * memory alone, until the person closes the notice or leaves.
 */
export function createActionNotices({ publish, copy }: Delivery) {
  const notices = new Map<string, ActionNoticeItem>();
  let session = 0;
  const list = () => [...notices.values()];

  return {
    list,
    /** Rises whenever a person leaves. A tool that may bring a password takes it when its call begins. */
    session: () => session,

    /** Takes the password out of a tool's result, and answers what the agent may read. */
    deliverUser({ password, ...visible }: JsonObject, startedIn: number): JsonObject {
      if ('error' in visible) return visible;
      if (typeof password !== 'string')
        return {
          ...visible,
          passwordDelivery:
            visible.verifiedAfterUncertainWrite === true ? NOT_RECOVERED : NOT_GENERATED,
        };
      if (startedIn !== session) return { ...visible, passwordDelivery: DISCARDED };
      const { siteId, website, username, email, role } = visible;
      const id = randomUUID();
      notices.set(id, {
        id,
        siteId: text(siteId),
        website: text(website),
        username: text(username),
        email: text(email),
        role: text(role),
        password,
      });
      publish(list());
      return { ...visible, passwordDelivery: DELIVERED };
    },

    handle(request: ActionNoticeRequest): ActionNoticeItem[] {
      if (request.action === 'list') return list();
      const notice = notices.get(request.id);
      if (!notice) throw new Error('This notice is no longer available.');
      if (request.action === 'copy') copy(notice.password);
      else {
        notices.delete(notice.id);
        publish(list());
      }
      return list();
    },

    /** The person leaves; also a password that is still on its way is not for the next one. */
    clear() {
      session++;
      if (!notices.size) return;
      notices.clear();
      publish([]);
    },
  };
}

const NOT_RECOVERED =
  'The account was verified after its result was lost. Its password could not be recovered. This check did not generate or reset a password.';
const NOT_GENERATED = 'No password was generated or changed for this existing account.';
const DISCARDED =
  'The person signed out before the result arrived, so the temporary password was discarded.';
const DELIVERED =
  'The temporary password is shown in the notice at the end of this website’s conversation in Trellane, above the message box. It is not included in chat.';
