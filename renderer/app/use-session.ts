import { useEffect, useState } from 'react';
import { accountRequests } from '../../shared/cloud/index.ts';
import { ask, sessionEndedEvent } from '../cloud/index.ts';
import { applyLanguage, readLanguage, t } from '../language/index.ts';
import { learnThisComputer } from '../this-computer/index.ts';
import { useWindowEvent, type WindowStore } from '../window/index.ts';
import { createSessionCheck, retryWhileSignedOut } from './session-check.ts';

/** Keeps the store told of who is signed in; `unknown` is why that could not be found out, while it isn't known. */
export function useSession(
  store: WindowStore,
  { isSignedIn, isLeaving }: { isSignedIn: boolean; isLeaving: boolean },
) {
  const [loading, setLoading] = useState(true);
  const [unknown, setUnknown] = useState<{ reason: unknown }>();
  const [session] = useState(() =>
    createSessionCheck(
      async () => {
        const [signedIn] = await Promise.all([readUser(), learnThisComputer()]);
        const user = signedIn ?? undefined;
        const locale = await readLanguage(user?.id ?? null).catch(() => 'en' as const);
        return { user, locale };
      },
      (outcome, failure) => {
        // Nobody counts as signed out, nor as another, because of a question that could not be asked.
        if (failure !== undefined) return setUnknown({ reason: failure });
        setUnknown(undefined);
        applyLanguage(outcome?.user?.id ?? null, outcome?.locale);
        store.signedInAs(outcome?.user);
      },
      () => setLoading(false),
    ),
  );

  useEffect(() => {
    session.check();
    return window.trellane?.onAuthenticated(() => {
      setLoading(true);
      store.sessionRenewed();
      session.check();
    });
  }, [session, store]);

  useWindowEvent(sessionEndedEvent, async () => {
    if (!isSignedIn || isLeaving) return;
    await session.retry();
    if (!store.getState().user)
      store.fail(t('common.RegistrationSetupSignInAgainToReconnectTrellane'));
  });

  useEffect(() => {
    if (loading || isSignedIn || !(window.trellane || unknown)) return;
    return retryWhileSignedOut(session.retry, window, () => !document.hidden);
  }, [session, loading, isSignedIn, unknown]);

  useEffect(() => {
    if (window.trellane || !isSignedIn) return;
    // Another tab of the browser may have signed somebody else in.
    async function look() {
      const now = await ask(accountRequests.me, {}).catch(() => undefined);
      if (now && now.user?.id !== store.getState().user?.id) await session.check();
    }
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [session, store, isSignedIn]);

  return { loading, unknown, checkSession: session.check };
}

const readUser = async () =>
  window.trellane ? window.trellane.auth('status') : (await ask(accountRequests.me, {})).user;
