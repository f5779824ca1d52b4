/*
 * Shows who else has access to a website or a hosting, and lets the person invite others or take
 * access away. Both kinds of resource are brought to the same three requests, so the form handles
 * them alike. Each change goes to the server first, then the list is loaded again, and only then
 * does a notice report success. Before a grant is removed, the work that its holder has running on
 * the resource is looked up, and the removal waits for a confirmation if there is some.
 */
import { type FormEvent, useState } from 'react';
import { type SharingList, teamRequests } from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import {
  BusyText,
  Button,
  ConfirmDialog,
  Failure,
  formatDate,
  Loading,
  Section,
  TextField,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useRunningWork } from '../running-work/index.tsx';
import { Followed, LacksOwnKey } from '../websites/index.ts';
import { useDraft, useOperation, useWorkspace } from '../window/index.ts';

type Grant = SharingList['grants'][number];
type Resource = { kind: 'site' | 'hosting'; id: string; name: string };

/** The same requests for a website and for a hosting. */
function requestsOf(org: string, { kind, id }: Resource) {
  if (kind === 'site') {
    const place = { org, site: id };
    return {
      // A website is shared alone, so later websites are left out; the hosting's invitation below
      // includes them.
      invite: (email: string) =>
        ask(teamRequests.shareSite, { ...place, body: { email, includeFutureSites: false } }),
      removeGrant: (grant: string) => ask(teamRequests.removeSiteGrant, { ...place, grant }),
      cancelInvitation: (invitation: string) =>
        ask(teamRequests.cancelSiteInvitation, { ...place, invitation }),
    };
  }
  const place = { org, hosting: id };
  return {
    invite: (email: string) =>
      ask(teamRequests.shareHosting, { ...place, body: { email, includeFutureSites: true } }),
    removeGrant: (grant: string) => ask(teamRequests.removeHostingGrant, { ...place, grant }),
    cancelInvitation: (invitation: string) =>
      ask(teamRequests.cancelHostingInvitation, { ...place, invitation }),
  };
}

/** For whoever connects a hosting: somebody else may have added it, and can open all that it leads to from then on. */
export function OpenToOthers({ hosting }: { hosting: string }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { value } = useRemote(teamRequests.hostingSharing, { org: orgId, hosting });
  // Names only those with 'operate' access: for any other grant flatMap gets an empty array and
  // drops it.
  const people = value?.grants
    .flatMap(({ email, access }) => (access === 'operate' ? email : []))
    .join(', ');
  // Undefined until the list has loaded, and an empty string with nobody to name. Either is
  // returned as it is, and React draws nothing for it.
  return people && <p className="wrap-anywhere">{t('websites.hostingOpenToOthers', { people })}</p>;
}

type ResourceSharingProps = Resource & {
  /** A website without server access of its own can't be shared alone. */
  nativeSupported?: boolean;
};

/** Who else works on one website, or on all that a hosting has and will have. */
export function ResourceSharing(props: ResourceSharingProps) {
  const { orgId } = useWorkspace();
  const { kind, id, nativeSupported = true } = props;
  // Another workspace, resource or kind of access mounts a new form, so a notice or an open
  // confirmation can't carry over to something it wasn't meant for.
  return <SharingForm key={`${orgId} ${kind} ${id} ${nativeSupported}`} {...props} />;
}

function SharingForm({ nativeSupported = true, ...resource }: ResourceSharingProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { kind, id, name } = resource;
  const requests = requestsOf(orgId, resource);
  // The one id goes in under both names, so the same call serves whichever request the kind
  // selects.
  const {
    value: list,
    error,
    reload,
  } = useRemote(kind === 'site' ? teamRequests.siteSharing : teamRequests.hostingSharing, {
    org: orgId,
    site: id,
    hosting: id,
  });
  // The kind is part of the key, which keeps the drafts of a website and a hosting apart even if
  // their ids were equal.
  const draft = useDraft(`sharing:${kind}:${id}`, () => ({ email: '' }));
  const { email } = draft.fields;
  const [notice, setNotice] = useState('');
  /** Waits for a yes, as its end concerns work that is under way. */
  const [ending, setEnding] = useState<Grant>();
  const running = useRunningWork();
  const { isBusy, failure, operate } = useOperation();

  function invite(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setNotice('');
    operate(async () => {
      const invited = await requests.invite(email);
      // Comes before the check of the delivery, because the invitation is saved even when its
      // email wasn't sent and has to appear in the list.
      await reload();
      // The error skips the notice and the discarding of the draft, so the address stays in the
      // field.
      if (invited.delivery !== 'sent')
        throw new Error(t('common.ResourceSharingTheInvitationWasSavedButEmail'));
      setNotice(t('common.ResourceSharingInvitationSentToTemplate20', { value1: invited.email }));
      draft.discard();
    }, t('common.ResourceSharingCouldNotShareAccess'));
  }

  // Common to every removal: it clears the former notice, so that an old success doesn't stand
  // beside a new failure.
  const press = (work: () => Promise<unknown>) => {
    setNotice('');
    return operate(work, t('common.ResourceSharingCouldNotRemoveAccess'));
  };

  // Takes a request that has already begun, so call it only within press, which turns a rejection
  // into the message shown. If the request or the reload fails, no notice is set.
  async function remove(work: Promise<unknown>) {
    await work;
    await reload();
    setNotice(t('common.ResourceSharingAccessRemoved'));
  }

  // Either removes the grant at once or, if the person has work under way here, only opens the
  // confirmation. In that case nothing has been removed yet, and end does it after a yes.
  const askToEnd = (grant: Grant) =>
    press(async () => {
      // Matches the grant's holder by email. For a website only work on that website counts; for a
      // hosting, work counts by its hosting, whichever website it concerns.
      const work = await running.read(
        ({ person, siteId, hostingId }) =>
          person.email === grant.email && (kind === 'site' ? siteId : hostingId) === id,
      );
      if (work.length) setEnding(grant);
      else await remove(requests.removeGrant(grant.id));
    });

  // Work is stopped, if that was chosen, only after the grant has been removed; a failed removal
  // leaves it running. The dialog stays until the list has been loaded again.
  const end = (grant: Grant) =>
    press(() => remove(requests.removeGrant(grant.id).then(running.stopIfChosen))).then(() =>
      setEnding(undefined),
    );

  /** To its hosting, with which alone it can be shared. */
  const isBound = kind === 'site' && !nativeSupported;
  // The fieldset stays disabled until the list is there. A website that can't be shared alone gets
  // an explanation in place of the form, but its present grants and invitations can still be
  // removed below.
  return (
    <Section
      aria-label={t('common.ResourceSharingSharingForTemplate21', { value1: name })}
      title={`${t('common.ResourceSharingShare')} ${name}`}
    >
      <Failure text={failure} />
      <Failure
        text={error}
        retry={reload}
        retryText={t('common.ResourceSharingRetryLoadingSharing')}
      />
      {notice && <p role="status">{notice}</p>}
      {kind === 'hosting' && <SharedWebsites {...resource} />}
      {isBound ? (
        <LacksOwnKey site={resource}>
          <SharedWebsites {...resource} />
        </LacksOwnKey>
      ) : (
        <form onSubmit={invite} className="flex flex-col gap-2">
          <fieldset disabled={isBusy || !list} className="flex items-end gap-2">
            <TextField
              label={t('common.ResourceSharingEmailAddress')}
              type="email"
              autoComplete="email"
              required
              maxLength={254}
              value={email}
              onChange={({ target }) => draft.edit({ email: target.value })}
            />
            <Button type="submit">
              <BusyText
                busy={isBusy}
                idle={t('common.ResourceSharingSendInvitation')}
                working={t('common.ResourceSharingSaving')}
              />
            </Button>
          </fieldset>
          <Followed isOneWebsite={kind === 'site'} />
        </form>
      )}
      {!list && !error && <Loading>{t('common.ResourceSharingLoadingSharing')}</Loading>}
      {list && (
        <ul className="action-rows">
          {list.grants.map((grant) => (
            <SharingRow
              key={grant.id}
              entry={grant}
              state={t('common.ResourceSharingShared')}
              action={t('common.ResourceSharingRemoveAccess')}
              disabled={isBusy}
              onRemove={() => askToEnd(grant)}
            />
          ))}
          {list.invitations.map((invitation) => (
            <SharingRow
              key={invitation.id}
              entry={invitation}
              state={t('common.ResourceSharingInvitationPending')}
              action={t('common.ResourceSharingCancelInvitation')}
              disabled={isBusy}
              onRemove={() => press(() => remove(requests.cancelInvitation(invitation.id)))}
            />
          ))}
        </ul>
      )}
      {list && !list.grants.length && !list.invitations.length && (
        <p className="text-muted">
          {t(
            kind === 'site'
              ? 'common.ResourceSharingWebsiteNotShared'
              : 'common.ResourceSharingHostingNotShared',
          )}
        </p>
      )}
      {ending && (
        <ConfirmDialog
          title={t('common.lowerAccessTitle')}
          description={t('common.lowerAccessDescription', { email: ending.email })}
          keep={t('common.TeamAccessCancel')}
          confirm={t('common.ResourceSharingRemoveAccess')}
          isBusy={isBusy}
          onKeep={() => setEnding(undefined)}
          onConfirm={() => end(ending)}
        >
          {running.shown}
        </ConfirmDialog>
      )}
    </Section>
  );
}

type SharingRowProps = {
  /**
   * Pending invitations are passed here too, so they need the fields that a grant has.
   */
  entry: Grant;
  state: string;
  action: string;
  disabled: boolean;
  onRemove: () => void;
};

/** A hosting is shared with all that lies on it, other clients' websites as well. */
function SharedWebsites({ kind, id }: Resource) {
  const t = useT();
  const { data } = useWorkspace();
  // A website leads to its hosting through its own record in the workspace; for a hosting the id
  // is already the right one.
  const hostingId = kind === 'hosting' ? id : data.sites.find((site) => site.id === id)?.hosting_id;
  // For a website, the names include its own, as it lies on that hosting as well.
  const names = data.sites
    .filter(({ hosting_id }) => hosting_id === hostingId)
    .map(({ name }) => name);
  const hosting = data.hosting.find((one) => one.id === hostingId)?.name ?? '';
  return (
    <p className="wrap-anywhere">
      {names.length
        ? t('common.sharingNames', { hosting, websites: names.join(', ') })
        : t('common.sharingLater', { hosting })}
    </p>
  );
}

/**
 * Adds to the state a note on view-only access and the date of expiry, where the entry has them.
 * The button only calls back: for a grant that may lead to a confirmation, for an invitation it
 * cancels directly.
 */
function SharingRow({ entry, state, action, disabled, onRemove }: SharingRowProps) {
  const t = useT();
  return (
    <li>
      <div className="min-w-0">
        <p className="truncate text-strong">{entry.email}</p>
        <p className="text-muted text-small">
          {state}
          {entry.access === 'view' && t('common.ResourceSharingViewOnlyNoLongerOffered')}
          {entry.expires_at &&
            t('common.ResourceSharingExpiresTemplate22', { value1: formatDate(entry.expires_at) })}
        </p>
      </div>
      <Button variant="outline" size="sm" disabled={disabled} onClick={onRemove}>
        {action}
      </Button>
    </li>
  );
}
