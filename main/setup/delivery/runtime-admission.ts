import { deliverySetupRequests, localRoute } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { type Admit, LocalRuntimeAccessLost } from '../../local/app/index.ts';

interface RuntimeRight {
  person: Session;
  orgId: string;
  deviceId: string;
  chatId: string;
  setupId: string;
  website: { id: string; url: string };
}

const GONE = [401, 403, 404, 409];

/**
 * Whether a website of this setup may run on this computer, asked again and again while it does. Only a right that is
 * gone for good fails as lost; a cloud that can't be reached fails as itself.
 */
export function runtimeAdmission(right: RuntimeRight): Admit {
  const { person, orgId, deviceId, chatId, setupId, website } = right;
  const samePerson = () => {
    if (person.signal.aborted) throw new LocalRuntimeAccessLost('The signed-in account changed.');
  };
  return async () => {
    samePerson();
    const place = { org: orgId, site: website.id, query: { id: setupId, deviceId, chatId } };
    const found = await ask(person.api, deliverySetupRequests.runtime, place).catch((error) => {
      samePerson();
      if (error instanceof CloudRequestError && GONE.includes(error.status))
        throw new LocalRuntimeAccessLost('Local runtime access was revoked.');
      throw error;
    });
    samePerson();
    const { setup } = found;
    const isThis =
      setup.id === setupId &&
      setup.owned &&
      setup.chatId === chatId &&
      setup.state !== 'canceled' &&
      localRoute(setup.target.mode) &&
      found.website.id === website.id &&
      found.website.url === website.url;
    if (!isThis)
      throw new LocalRuntimeAccessLost('The Local website or workflow identity changed.');
  };
}
