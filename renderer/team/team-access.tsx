/*
 * Reads one teammate's access record and saves changes to it one select at a time. `RoleChoice`
 * and `ResourceLevels` draw the record and hand a `Change` up to `choose`, which saves it directly
 * or, if it lowers access while matching work is under way, keeps it in `lowered` until a dialog
 * is confirmed. `save` sends the change with the record's revision and reads the record again, so
 * the next change is made on the new revision. The lowering and removal dialogs share `running`,
 * so the work has to be read anew for the one that opens.
 */
import { useState } from 'react';
import {
  type AccessChange,
  type AccessLevel,
  type MemberAccess,
  teamRequests,
} from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { asActionsChange, ask, useRemote } from '../cloud/index.ts';
import {
  Button,
  ConfirmDialog,
  Failure,
  Loading,
  PageTop,
  Section,
  SelectField,
} from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { useRunningWork } from '../running-work/index.tsx';
import { Followed, LacksOwnKey } from '../websites/index.ts';
import { useOperation, useWorkspace } from '../window/index.ts';
import { KeptAnyway } from './kept-anyway.tsx';

/**
 * Typed over all levels, so a new level without a label doesn't compile. The two older ones keep
 * theirs because a teammate may still hold them.
 */
const LEVELS: Record<AccessLevel, LabelKey> = {
  none: 'common.TeamAccessNoAccess',
  view: 'common.TeamAccessViewOnlyNoLongerOffered',
  'context-edit': 'common.ownedContextOnlyNoLongerOffered0',
  operate: 'common.TeamAccessFullAccess',
};
/**
 * The roles that can be chosen. One that is missing here, such as 'owner', is still shown by
 * `RoleChoice`, as its single option.
 */
const ROLES = {
  admin: 'common.TeamAccessAdmin',
  editor: 'common.TeamAccessEditor',
  reviewer: 'common.TeamAccessReviewer',
} as const;

/** Every kind of change, without the revision that it is made on. */
type Change = AccessChange extends infer One
  ? One extends unknown
    ? Omit<One, 'revision'>
    : never
  : never;

type TeamAccessProps = {
  userId: string;
  onClose: () => void;
  /** Reads the workspace again, and tells whether that has worked. */
  onChanged: () => Promise<boolean>;
};

/** What one teammate may do: by their role, on each hosting and on each website. */
export function TeamAccess({ userId, onClose, onChanged }: TeamAccessProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  // Names the workspace and the teammate for the reading, the changes and the removal alike.
  const place = { org: orgId, user: userId };
  const {
    value: record,
    error,
    reload,
  } = useRemote(teamRequests.memberAccess, place, asActionsChange);
  const [notice, setNotice] = useState('');
  // Opens the removal dialog; the teammate stays until `remove` has run.
  const [isRemoving, setRemoving] = useState(false);
  /** Waits for a yes, as it ends work that is under way. */
  const [lowered, setLowered] = useState<Change>();
  const running = useRunningWork();
  const { isBusy, failure, setFailure, operate } = useOperation();

  // Clears what the last operation said, since it speaks of the record before this reading. The
  // reading's own error is held by `useRemote`.
  function readAgain() {
    setFailure('');
    setNotice('');
    reload();
  }

  // Takes each change from the selects and decides whether it needs a yes first.
  const choose = (wanted: Change) =>
    operate(async () => {
      // A role other than admin counts as less without a look at the present one, so reviewer to
      // editor is checked too. For a hosting or website anything below 'operate' is less. A change
      // of kind 'workspace' has no `access` and is saved without the check.
      const isLess =
        wanted.kind === 'role'
          ? wanted.role !== 'admin'
          : 'access' in wanted && wanted.access !== 'operate';
      // A change of role has no `id`, so all of the teammate's work counts. Otherwise the work
      // must belong to the changed website or hosting: lowering hosting 'h1' also finds work on a
      // website whose `hostingId` is 'h1'.
      const work = isLess
        ? await running.read(
            ({ person, siteId, hostingId }) =>
              person.id === userId &&
              (!('id' in wanted) || [siteId, hostingId].includes(wanted.id)),
          )
        : [];
      // Nothing has been sent yet when the dialog opens, so cancelling only has to forget the
      // change. Without such work there is nothing to ask.
      if (work.length) setLowered(wanted);
      else await save(wanted);
    }, t('common.TeamAccessCouldNotSaveAccess'));

  // Has to be called inside `operate`, as `choose` and `lower` do: it lets a failed request
  // through, and the steps below then don't run.
  async function save(wanted: Change) {
    // Without a record there is no revision to make the change on.
    if (!record) return;
    setNotice('');
    // Spreading a union loses the tie between `kind` and its fields, so the type has to be stated
    // again.
    const body = { ...wanted, revision: record.revision } as AccessChange;
    await ask(teamRequests.changeAccess, { ...place, body });
    // Awaited before the notice, so the selects already show the saved levels when it appears. A
    // further change would otherwise carry the old revision.
    await reload();
    // `lowered` is set only when the change came through the dialog, where the work was listed.
    // Stopping comes after the save, so a refused change ends nobody's work.
    if (lowered) await running.stopIfChosen();
    setNotice(t('common.TeamAccessAccessSavedTheNextChatTurn'));
    // The change itself is saved at this point, so the notice stays and the failure speaks only of
    // the workspace that couldn't be read again.
    if (!(await onChanged())) setFailure(t('common.TeamAccessAccessWasSavedButTheWorkspace'));
  }

  // Saves without going through `choose`, which would find the same work and ask once more.
  const lower = (wanted: Change) =>
    operate(() => save(wanted), t('common.TeamAccessCouldNotSaveAccess'));

  const remove = () =>
    operate(async () => {
      try {
        await ask(teamRequests.removeMember, place);
        // Not reached when the removal was refused, so the teammate's work then goes on.
        await running.stopIfChosen();
      } finally {
        // Also closes the dialog after a failure, whose text stands on the page behind it.
        setRemoving(false);
      }
      // The workspace is read before this view closes, so the list behind it can already be
      // without the teammate. The answer isn't looked at, as there is nothing left here to show
      // it.
      await onChanged();
      onClose();
    }, t('common.TeamAccessCouldNotRemove'));

  // There are two failures: `failure` comes from a change, `error` from reading the record. Both
  // dialogs need the record for the email. The one for lowering clears `lowered` only after
  // `lower` is through, because `save` still looks at it.
  return (
    <section
      aria-label={t('common.TeamAccessTeamMemberAccess')}
      className="mx-auto flex max-w-240 flex-col gap-3 p-6"
    >
      <PageTop
        parent={
          <button type="button" disabled={isBusy} onClick={onClose}>
            {t('common.TeamAccessBackToTeam')}
          </button>
        }
        title={t('common.TeamAccessWebsiteAndHostingAccess')}
        text={record && `${record.member.email} · ${uiLabel(record.member.role)}`}
      />
      <Failure text={failure}>
        <Button variant="link" disabled={isBusy} onClick={readAgain}>
          {t('common.TeamAccessReloadAccess')}
        </Button>
      </Failure>
      <Failure text={error} retry={readAgain} retryText={t('common.TeamAccessReloadAccess')} />
      {notice && <p role="status">{notice}</p>}
      {!record && !error && <Loading>{t('common.TeamAccessLoadingAccess')}</Loading>}
      {record && (
        <>
          <RoleChoice record={record} isBusy={isBusy} onChange={choose} />
          {record.editable && <Followed />}
          <ResourceLevels record={record} isBusy={isBusy} onChange={choose} />
          <p className="text-muted text-small">
            {t('common.TeamAccessChangesSaveImmediatelyTheyDoNot')}
          </p>
          {record.roleEditable && (
            <>
              <p className="text-muted text-small">
                {t('common.TeamAccessRemoveFromWorkspaceHelp')}
              </p>
              <Button
                variant="outline"
                className="self-start"
                disabled={isBusy}
                onClick={() => {
                  // Opens at once; the list of work follows when it has been read.
                  setRemoving(true);
                  // Not narrowed to a website or hosting, as a removal ends the teammate's access
                  // to all of them.
                  void running.read(({ person }) => person.id === userId);
                }}
              >
                {t('common.TeamAccessRemoveFromWorkspace')}
              </Button>
            </>
          )}
        </>
      )}
      {isRemoving && record && (
        <ConfirmDialog
          title={t('common.TeamAccessRemoveFromWorkspaceTitle')}
          description={`${record.member.email} ${t('common.TeamAccessRemoveFromWorkspaceConfirm')}`}
          keep={t('common.TeamAccessCancel')}
          confirm={t('common.TeamAccessRemoveFromWorkspace')}
          working={t('common.TeamAccessRemoving')}
          isBusy={isBusy}
          onKeep={() => setRemoving(false)}
          onConfirm={remove}
        >
          <KeptAnyway userId={userId} />
          {running.shown}
        </ConfirmDialog>
      )}
      {lowered && record && (
        <ConfirmDialog
          title={t('common.lowerAccessTitle')}
          description={t('common.lowerAccessDescription', { email: record.member.email })}
          keep={t('common.TeamAccessCancel')}
          confirm={t('common.lowerAccessConfirm')}
          isBusy={isBusy}
          onKeep={() => setLowered(undefined)}
          onConfirm={() => lower(lowered).then(() => setLowered(undefined))}
        >
          {running.shown}
        </ConfirmDialog>
      )}
    </section>
  );
}

type ChoiceProps = {
  record: MemberAccess;
  isBusy: boolean;
  /**
   * Only asks for the change. The selects go on showing the record's value until it has been read
   * again, so a refused or cancelled change leaves them as they were.
   */
  onChange: (change: Change) => void;
};

function RoleChoice({ record, isBusy, onChange }: ChoiceProps) {
  const t = useT();
  const { role } = record.member;
  // Looks at own keys only, so a role named like something that objects inherit, such as
  // 'toString', isn't taken for an offered one.
  const isOffered = Object.hasOwn(ROLES, role);
  const options = Object.entries(ROLES).map(([value, label]) => ({ value, label: t(label) }));
  // A select needs an option that matches its value. This is the label of that option when the
  // role isn't among the offered ones.
  const ownLabel = role === 'owner' ? t('common.TeamAccessOwner') : uiLabel(role);
  return (
    <>
      {!record.editable && (
        <p className="text-muted">
          {t('common.TeamAccessOwnersAndAdministratorsInheritManagementOf')}
        </p>
      )}
      <SelectField
        label={t('common.TeamAccessWorkspaceRole')}
        value={role}
        disabled={isBusy || !record.roleEditable}
        options={isOffered ? options : [{ value: role, label: ownLabel }]}
        onValueChange={(next) => onChange({ kind: 'role', role: next as keyof typeof ROLES })}
      />
      <p className="text-muted text-small">
        {t('common.TeamAccessAdminsManageEveryCurrentAndFuture')}{' '}
        {!record.roleEditable && t('common.TeamAccessYourOwnRoleAndTheOwner')}
      </p>
    </>
  );
}

function ResourceLevels({ record, isBusy, onChange }: ChoiceProps) {
  const t = useT();
  // `editable` governs the levels below, while the role has its own `roleEditable`: one may be
  // locked when the other isn't.
  const { hostings, sites, member, editable } = record;
  // For a level named in the middle of a sentence, where its capital would be wrong.
  const inLine = (level: AccessLevel) => t(LEVELS[level]).toLowerCase();
  // Each row shows the effective level, and behind it the inherited one unless that is 'none'. A
  // website names its hosting if the level comes from there. A hosting can be given full access in
  // any case, a website only with `nativeSupported`; where that is missing, an editor is told that
  // access comes with the hosting, unless the teammate already has it.
  return (
    <fieldset disabled={isBusy || !editable} className="flex flex-col gap-6">
      {member.all_sites && editable && (
        <p className="text-muted">
          {t('common.TeamAccessReadOnlyAccessToEveryWebsite')}{' '}
          <Button
            variant="outline"
            size="sm"
            onClick={() => onChange({ kind: 'workspace', allSites: false })}
          >
            {t('common.TeamAccessTurnOff')}
          </Button>
        </p>
      )}
      <Section title={t('common.TeamAccessHostings')}>
        <p className="text-muted text-small">{t('common.TeamAccessAccessToAHostingIncludesAll')}</p>
        {!hostings.length && <p>{t('common.TeamAccessNoHostingsInThisWorkspace')}</p>}
        <ul className="action-rows">
          {hostings.map((hosting) => (
            <li key={hosting.id}>
              <div className="min-w-0">
                <h3 className="text-strong">{hosting.name}</h3>
                <p className="text-muted text-small">
                  {t(LEVELS[hosting.effective])}
                  {hosting.inherited !== 'none' &&
                    t('common.TeamAccessTemplate23', { value1: inLine(hosting.inherited) })}
                </p>
                <p className="text-muted text-small">
                  {t('common.TeamAccessWebsiteCount', { count: hosting.totalSites })}
                  {(hosting.effective === 'operate' || hosting.direct !== 'none') &&
                    t('common.TeamAccessNewWebsitesIncludedAutomatically')}
                </p>
              </div>
              <LevelChoice
                label={t('common.TeamAccessAccessToTemplate24', { value1: hosting.name })}
                disabled={isBusy || !editable}
                levels={hosting}
                isOffered
                onChange={(access) => onChange({ kind: 'hosting', id: hosting.id, access })}
              />
            </li>
          ))}
        </ul>
      </Section>
      <Section title={t('common.TeamAccessWebsites')}>
        {!sites.length && <p>{t('common.TeamAccessNoWebsitesInThisWorkspace')}</p>}
        <ul className="action-rows">
          {sites.map((site) => (
            <li key={site.id}>
              <div className="min-w-0">
                <h3 className="text-strong">{site.name}</h3>
                <p className="text-muted text-small">
                  {t(LEVELS[site.effective])}
                  {site.inherited !== 'none' &&
                    (site.inheritedFrom === 'hosting'
                      ? t('common.TeamAccessTemplate25', {
                          value1: inLine(site.inherited),
                          value2: site.hostingName,
                        })
                      : t('common.TeamAccessTemplate23', { value1: inLine(site.inherited) }))}
                </p>
                <p className="text-muted text-small">
                  {t(
                    site.connectionReady
                      ? 'common.TeamAccessConnectionVerified'
                      : 'common.TeamAccessConnectionIncompleteOrRevoked',
                  )}
                  {' · '}
                  {t(
                    site.study_status === 'ready'
                      ? 'common.TeamAccessWebsiteStudied'
                      : 'common.TeamAccessWebsiteStudyNeeded',
                  )}
                </p>
                {!site.nativeSupported && editable && site.effective !== 'operate' && (
                  <div className="text-small">
                    <LacksOwnKey site={site}>
                      <p>
                        {t('common.TeamAccessAccessToThisWebsiteComesWith')} {site.hostingName}.
                      </p>
                    </LacksOwnKey>
                  </div>
                )}
              </div>
              <LevelChoice
                label={t('common.TeamAccessDirectAccessToTemplate26', { value1: site.name })}
                disabled={isBusy || !editable}
                levels={site}
                isOffered={site.nativeSupported}
                onChange={(access) => onChange({ kind: 'site', id: site.id, access })}
              />
            </li>
          ))}
        </ul>
      </Section>
    </fieldset>
  );
}

/**
 * Leaves out 'context-edit', which can be held but no longer given.
 */
type GrantedLevel = 'none' | 'view' | 'operate';
type LevelChoiceProps = {
  label: string;
  disabled: boolean;
  /**
   * `direct` was set on this very hosting or website, `inherited` comes from further up. The
   * select changes only the first.
   */
  levels: { direct: AccessLevel; inherited: AccessLevel };
  /** Full access can be granted here, and not only further up. */
  isOffered: boolean;
  /**
   * Gets the level alone; `ResourceLevels` adds the kind and id.
   */
  onChange: (access: GrantedLevel) => void;
};

/** The levels that can be granted; an older one is shown for as long as the teammate has it. */
function LevelChoice({ label, disabled, levels, isOffered, onChange }: LevelChoiceProps) {
  const t = useT();
  const { direct, inherited } = levels;
  // 'none' is there in any case, so a direct level can be taken back even where none can be given.
  const offered: AccessLevel[] = ['none'];
  // Keeps the select's value among its options. With `direct` 'view' and `isOffered` false the
  // list is 'none' and 'view'; once 'none' is saved, 'view' is gone from it.
  if (direct === 'view' || direct === 'context-edit') offered.push(direct);
  // Full access that the teammate already has stays in the list even where it isn't offered.
  if (isOffered || direct === 'operate') offered.push('operate');
  // With something inherited, 'none' reads as using that, since the teammate keeps it when the
  // direct level goes. 'context-edit' is shown but disabled, which is why the cast to
  // `GrantedLevel` holds. Choosing the present level again sends nothing.
  return (
    <SelectField
      label={label}
      value={direct}
      disabled={disabled}
      options={offered.map((level) => ({
        value: level,
        disabled: level === 'context-edit',
        label:
          level === 'none' && inherited !== 'none'
            ? t('common.TeamAccessUseInheritedAccess')
            : t(LEVELS[level]),
      }))}
      onValueChange={(level) => level !== direct && onChange(level as GrantedLevel)}
    />
  );
}
