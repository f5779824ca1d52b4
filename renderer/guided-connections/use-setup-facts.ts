/*
 * Gathers the facts about a hosting that are not part of its own record: the state of a Cloudways
 * account, its websites, and how far a conversation has come. The first two are loaded on demand,
 * while the last is polled. Nothing is requested while isShown is false.
 */
import { useEffect, useState } from 'react';
import type { HostingChatProgress } from '../../shared/bridge/index.ts';
import {
  cloudwaysRequests,
  type Hosting,
  hostingRequests,
  type Website,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { wayToConnect } from '../this-computer/index.ts';
import { useLoad, useWorkspace } from '../window/index.ts';

/**
 * Milliseconds from one reading of the chat progress to the next.
 */
const BETWEEN = 2000;
const NO_ACCOUNT = { available: false, authorized: false };

/** What the checkpoints of one hosting are made of, read only while somebody sees them. */
export function useSetupFacts(hosting: Hosting, isShown: boolean, runStatus: string | undefined) {
  const { orgId } = useWorkspace();
  const { id: hostingId, provider, status, verified_at } = hosting;
  const place = { org: orgId, hosting: hostingId };
  const [account, setAccount] = useState(NO_ACCOUNT);
  const [websites, setWebsites] = useState<readonly Website[]>([]);
  const [live, setLive] = useState<HostingChatProgress | null>(null);
  const isCloudways = provider === 'cloudways';
  const isLedByChat = wayToConnect(provider) === 'conversation';

  useLoad(async (isWanted) => {
    if (!isShown || !isCloudways) return;
    const answer = await ask(cloudwaysRequests.status, place).catch(() => undefined);
    // A failed request leaves answer undefined, which sets both flags to false.
    if (isWanted())
      setAccount({
        available: answer?.setupAvailable === true,
        authorized: answer?.accountAuthorized === true,
      });
  }, [isShown, runStatus].join());
  // The connection goes into the key as JSON, so that its content counts and not the identity of
  // the object. A failed request keeps the websites already known, unlike the account above.
  useLoad(async (isWanted) => {
    if (!isShown) return;
    const answer = await ask(hostingRequests.connectionContext, place).catch(() => undefined);
    if (answer && isWanted()) setWebsites(answer.sites);
  }, [isShown, runStatus, status, verified_at, JSON.stringify(hosting.connection)].join());
  useEffect(() => {
    const bridge = window.trellane;
    if (!isShown || !isLedByChat || !bridge) return;
    let isWanted = true;
    const read = () =>
      bridge.hostingConnector({ action: 'chat-progress', orgId, hostingId }).then(
        (answer) => {
          // Null clears the progress; an answer of another shape is ignored. After the cleanup, a
          // late answer changes nothing.
          if (isWanted && (!answer || 'signedIn' in answer)) setLive(answer);
        },
        () => {},
      );
    // The timer first fires after a full interval, so the first reading is made here.
    read();
    const timer = setInterval(read, BETWEEN);
    return () => {
      isWanted = false;
      clearInterval(timer);
    };
  }, [isShown, isLedByChat, orgId, hostingId]);

  return {
    account,
    websites,
    live,
    // Changes only this local state; the next load of the account replaces it.
    forgetAccount: () => setAccount({ ...account, authorized: false }),
  };
}
