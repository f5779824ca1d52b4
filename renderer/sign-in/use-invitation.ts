import { useEffect, useState } from 'react';
import {
  type InvitationPreview,
  invitationRequests,
  invitationToken,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';

type Invitation =
  | { state: 'none' }
  | { state: 'loading'; token: string }
  | { state: 'invalid' }
  | { state: 'failed'; token: string }
  | { state: 'loaded'; token: string; preview: InvitationPreview };

const USED_UP = /invalid, expired or already used/i;

/** The invitation that the address carries. */
export function useInvitation(
  token: string,
  onLoaded: (preview: InvitationPreview) => void,
  onError: (error: string) => void,
): Invitation {
  const [invitation, setInvitation] = useState<Invitation>(() => {
    if (!token) return { state: 'none' };
    return invitationToken.safeParse(token).success
      ? { state: 'loading', token }
      : { state: 'invalid' };
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: the token is the page's for its whole life
  useEffect(() => {
    if (invitation.state !== 'loading') return;
    let isOpen = true;
    ask(invitationRequests.preview, { body: { token } }).then(
      (preview) => {
        if (!isOpen) return;
        setInvitation({ state: 'loaded', token, preview });
        onLoaded(preview);
      },
      (failure: Error) => {
        if (!isOpen) return;
        if (USED_UP.test(failure.message)) return setInvitation({ state: 'invalid' });
        setInvitation({ state: 'failed', token });
        onError(failure.message || t('settings.AuthPageCouldNotLoadInvitation'));
      },
    );
    return () => {
      isOpen = false;
    };
  }, []);

  return invitation;
}
