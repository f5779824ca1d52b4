/*
 * Shows support the steps before a workspace is claimed, and the new owner the support case after
 * it; the `unclaimed` flag decides which. The requests run through `change`, which puts them into
 * one shared operation and turns the sentence they return into the status line. Each then awaits
 * `refresh`, so what is shown next comes from the workspace and not from a guess made here. The
 * invitation link is kept apart from that state and is cleared by the steps after which it should
 * no longer be shown.
 */
import { useState } from 'react';
import { preparedWorkspaceRequests, type WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { ask } from '../cloud/index.ts';
import { Button, ConfirmDialog, Form, Section, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useRunningWork } from '../running-work/index.tsx';
import { useDraft, useOperation } from '../window/index.ts';

/**
 * Counted after trimming: 'ab ' has two characters left and keeps the button disabled.
 */
const SHORTEST_REASON = 3;
/** Every noted word begins with it. */
const PREFIX = 'support.'.length;

/**
 * The snapshot may have no preparation; whoever renders the component has to rule that out first.
 */
type Preparation = NonNullable<WorkspaceSnapshot['client_onboarding']>;

interface PreparedWorkspaceSupportProps {
  orgId: string;
  state: Preparation;
  role: WorkspaceSnapshot['role'];
  refresh: () => Promise<void>;
}

/**
 * Hands a prepared workspace over to its client, and lets its new owner call support back in. Both sides of it are
 * written in English, as our support is; what the owner is asked is in their own language.
 */
export function PreparedWorkspaceSupport({
  orgId,
  state,
  role,
  refresh,
}: PreparedWorkspaceSupportProps) {
  const t = useT();
  const { isBusy, failure, operate } = useOperation();
  const [message, setMessage] = useState('');
  // Comes from the answer to `invite` and not from `state`, so a new mount begins without it. The
  // field for it is drawn as long as it isn't empty.
  const [link, setLink] = useState('');
  const [isClosing, setClosing] = useState(false);
  const running = useRunningWork();
  // The key holds the workspace, so a reason begun in one isn't taken for another's.
  const draft = useDraft(`support case:${orgId}`, () => ({ reason: '' }));
  const { reason } = draft.fields;
  const { unclaimed, reviewed, invited, ownerEmail, supportUntil, activity } = state;
  // Once it is corrected, the field begins with the new one.
  const client = useDraft(`client address:${orgId}:${ownerEmail}`, () => ({ address: ownerEmail }));
  const { address } = client.fields;
  // Stands below the hooks, as React needs the same ones in each render. An owner gets nothing
  // while the workspace is unclaimed, and support gets nothing afterwards.
  if (role !== (unclaimed ? 'support' : 'owner')) return null;

  // Wraps one request for the status line. Work that returns undefined leaves the line empty, and
  // a failure takes precedence over a message when both are there.
  const change = (work: () => Promise<string | undefined>) =>
    operate(async () => {
      // The former message goes first, so it doesn't stand beside work that is still running or
      // has failed.
      setMessage('');
      setMessage((await work()) ?? '');
    });

  const invite = () =>
    change(async () => {
      // If the new invitation fails, no earlier link is left on the screen as though it were the
      // answer.
      setLink('');
      const { delivery, url } = await ask(preparedWorkspaceRequests.inviteOwner, {
        org: orgId,
        body: {},
      });
      // Set before `refresh`, so the link is there even when reading the workspace again fails.
      setLink(url);
      await refresh();
      // With any other delivery result the person has to pass on the link themselves, from the
      // field at the end of the section.
      return delivery === 'sent'
        ? 'Owner invitation sent.'
        : `Send the private invitation to ${ownerEmail}.`;
    });

  const revoke = () =>
    change(async () => {
      await ask(preparedWorkspaceRequests.revokeOwnerInvitation, { org: orgId });
      // Until then the link still works.
      setLink('');
      // Brings the new `invited`, on which the revoke button depends.
      await refresh();
      return 'Invitation revoked.';
    });

  const correct = () =>
    change(async () => {
      await ask(preparedWorkspaceRequests.correctOwner, {
        org: orgId,
        body: { ownerEmail: address },
      });
      // The link was made for the former address, so it goes as soon as the correction is
      // accepted.
      setLink('');
      // Settles the draft under the former address. `refresh` then brings the new address and with
      // it another key, so the field starts from what the workspace holds.
      client.saved();
      await refresh();
      // `invited` is still the value from the render in which the form was sent, although
      // `refresh` has run by now. That is what the sentence needs: whether there was an invitation
      // before the correction.
      return invited
        ? 'Address corrected. The former invitation was withdrawn: invite the owner again.'
        : 'Address corrected.';
    });

  // A text opens a case and null closes it.
  const changeCase = (reason: string | null) =>
    change(async () => {
      setLink('');
      await ask(preparedWorkspaceRequests.supportCase, { org: orgId, body: { reason } });
      // Comes after the request, so work goes on when closing was refused. Opening a case stops
      // nothing.
      if (reason === null) await running.stopIfChosen();
      draft.discard();
      await refresh();
      return undefined;
    });

  // The dialog opens without waiting for the list of work, which `running.shown` puts into it.
  // Only work of the support address is asked for, as nobody else loses access.
  function askToClose() {
    setClosing(true);
    void running.read(({ person }) => person.email === SUPPORT_ADDRESS);
  }

  // The dialog stays while the request runs, so its buttons can show that it is busy.
  const close = () => changeCase(null).then(() => setClosing(false));

  return (
    <Section
      lang="en"
      className="items-start"
      title={unclaimed ? 'Workspace ownership' : 'Brightfen support'}
    >
      {unclaimed ? (
        <>
          <p className="text-muted">
            {reviewed
              ? `Invite ${ownerEmail} to claim the prepared workspace.`
              : `Complete Get started and verify client preparation before inviting ${ownerEmail}.`}
          </p>
          <div className="flex gap-2">
            <Button disabled={isBusy || !reviewed} onClick={invite}>
              Invite owner
            </Button>
            {invited && (
              <Button variant="outline" disabled={isBusy} onClick={revoke}>
                Revoke invitation
              </Button>
            )}
          </div>
          <Form isBusy={isBusy} onSubmit={correct} className="flex items-end gap-2">
            <TextField
              label="Client owner email"
              type="email"
              required
              maxLength={254}
              value={address}
              onChange={({ target }) => client.edit({ address: target.value })}
            />
            <Button
              type="submit"
              variant="outline"
              disabled={address.trim().toLowerCase() === ownerEmail}
            >
              Correct address
            </Button>
          </Form>
        </>
      ) : (
        <>
          <p className="text-muted">
            {supportUntil
              ? `Support access expires ${new Date(supportUntil).toLocaleString()}.`
              : `Give ${SUPPORT_ADDRESS} one hour of operational access for a support case.`}
          </p>
          {!supportUntil && (
            <TextField
              label="What needs attention?"
              maxLength={300}
              disabled={isBusy}
              value={reason}
              onChange={({ target }) => draft.edit({ reason: target.value })}
            />
          )}
          <Button
            disabled={isBusy || (!supportUntil && reason.trim().length < SHORTEST_REASON)}
            onClick={supportUntil ? askToClose : () => changeCase(reason)}
          >
            {supportUntil ? 'Close support access' : 'Open support case'}
          </Button>
        </>
      )}
      {activity.length > 0 && (
        <>
          <h3 className="text-strong">Recent support activity</h3>
          <ul className="text-muted text-small">
            {activity.map(({ id, created_at, action, target_id }) => (
              <li key={id} className="wrap-anywhere">
                {new Date(created_at).toLocaleString()} · {action.slice(PREFIX)} {target_id}
              </li>
            ))}
          </ul>
        </>
      )}
      {isClosing && (
        <ConfirmDialog
          title={t('common.closeSupportTitle')}
          description={`${SUPPORT_ADDRESS} ${t('common.WorkspacePanelsWillLoseAccessToThisWorkspace')}`}
          keep={t('common.WorkspacePanelsCancel')}
          confirm={t('common.closeSupport')}
          isBusy={isBusy}
          onKeep={() => setClosing(false)}
          onConfirm={close}
        >
          {running.shown}
        </ConfirmDialog>
      )}
      {(failure || message) && <p role="status">{failure || message}</p>}
      {link && (
        <TextField
          label="Private owner invitation"
          readOnly
          value={link}
          onFocus={({ target }) => target.select()}
        />
      )}
    </Section>
  );
}
