import { useEffect, useState } from 'react';
import { accountRequests } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { ask, sessionEndedEvent } from '../cloud/index.ts';
import { applyLanguage, readLanguage, t } from '../language/index.ts';
import { useWindowEvent, type WindowStore } from '../window/index.ts';
import { createSessionCheck, retryWhileSignedOut } from './session-check.ts';

/** Keeps the store told of who is signed in; `failure` says why that could not be found out. */
export function useSession(
  store: WindowStore,
  { isSignedIn, isLeaving }: { isSignedIn: boolean; isLeaving: boolean },
) {
  const [loading, setLoading] = useState(true);
  const [failure, setFailure] = useState('');
  const [session] = useState(() =>
    createSessionCheck(
      async () => {
        const user = (await readUser()) ?? undefined;
        const locale = await readLanguage(user?.id ?? null).catch(() => 'en' as const);
        return { user, locale };
      },
      (outcome, failure) => {
        // On the web nobody counts as signed out because of a question that could not be asked.
        const isUnknown = failure !== undefined && !window.trellane;
        if (isUnknown && store.getState().user) return;
        setFailure(failure === undefined ? '' : cloudErrorMessage(failure));
        if (isUnknown) return;
        applyLanguage(outcome?.user?.id ?? null, outcome?.locale);
        store.signedInAs(outcome?.user);
      },
      () => setLoading(false),
    ),
  );

  useEffect(() => {
    session.check();
    return window.trellane?.onAuthenticated(() => {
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
    if (!window.trellane || loading || isSignedIn) return;
    return retryWhileSignedOut(session.retry, window, () => !document.hidden);
  }, [session, loading, isSignedIn]);

  return { loading, failure, checkSession: session.check };
}

const readUser = async () =>
  window.trellane ? window.trellane.auth('status') : (await ask(accountRequests.me, {})).user;
