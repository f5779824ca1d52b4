import { type FormEvent, useEffect, useState } from 'react';
import { editsWorkspace } from '../../shared/cloud/index.ts';
import { connectionActive, useHostingRun } from '../guided-connections/index.ts';
import { BusyText, Button, DialogFooter, Failure, Loading, SelectField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import {
  useAi,
  useDraft,
  useNavigation,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { CustomServerDiscovery } from './custom-server-discovery.tsx';
import { FoundWebsites } from './found-websites.tsx';
import { availableWebsiteHostings, noWebsiteToAddHint } from './inventory.ts';
import { isExploring } from './kinds.ts';
import {
  addWebsite,
  choiceOf,
  chosenListed,
  type WebsiteDraft,
  websiteSource,
} from './new-website.ts';
import { SiteGroundWebsiteFields } from './siteground-website-fields.tsx';
import { useExisting } from './use-existing.tsx';

type AddWebsiteProps = {
  /** It was chosen from those found on its server, or typed. */
  onWebsite: (siteId: string, isFound: boolean) => void;
  onCancel?: () => void;
  /** What stands around it has to stay until the website is added or refused. */
  onBusy?: (isBusy: boolean) => void;
  /** Only of this hosting, whose page is elsewhere. */
  hostingId?: string;
  /** Leads to the hosting's connection, where that is not its own page. */
  onManageHosting?: () => void;
  /** The host name that the person's AI proposes. */
  suggested?: string | undefined;
};

/** Adds a website of a connected hosting to the workspace. */
export function AddWebsite(props: AddWebsiteProps) {
  const { onWebsite, onCancel, onBusy, hostingId, onManageHosting, suggested } = props;
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { navigate } = useNavigation();
  const store = useWindowStore();
  const {
    fields: draft,
    edit: change,
    discard: forget,
  } = useDraft<WebsiteDraft>(`website:${hostingId ?? orgId}`, () => ({}));
  const { isBusy, failure, operate } = useOperation();
  const { offer, offered, question } = useExisting((siteId) => {
    forget();
    onWebsite(siteId, true);
  });
  useEffect(() => onBusy?.(isBusy), [isBusy, onBusy]);
  const [isDiscovering, setDiscovering] = useState(false);
  const { selection } = useAi();
  const hostings = availableWebsiteHostings(data.hosting).filter(
    ({ id }) => !hostingId || id === hostingId,
  );
  const hosting = hostings.find(({ id }) => id === draft.hostingId) ?? hostings[0];
  const source = hosting && websiteSource(hosting, data);
  const ready = source?.kind === 'found' ? source.ready : [];
  const proposed = ready.find(({ hostname }) => hostname === suggested);
  const chosen = ready.find((website) => choiceOf(website) === draft.found) ?? proposed ?? ready[0];
  const { state: run, start } = useHostingRun(hosting?.id ?? '');
  const { fingerprint, pendingFingerprint } = hosting?.connection.ssh ?? {};
  const canAdd =
    (chosen !== undefined && !connectionActive(run)) ||
    source?.kind === 'listed' ||
    (source?.kind === 'by-hand' && Boolean(fingerprint || pendingFingerprint));

  if (!editsWorkspace(data))
    return <p>{t('websites.AddWebsiteAWorkspaceOwnerAdministratorOrEditor')}</p>;

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!hosting) return;
    const found = chosen && choiceOf(chosen);
    operate(async () => {
      const id = await offer((newPassword) =>
        addWebsite(orgId, hosting, { ...draft, ...(found && { found }) }, data, newPassword),
      );
      const targetDomain = chosen?.browserTarget;
      if (targetDomain) await start({ targetDomain, ...(selection && { selection }) });
      await store.refresh();
      forget();
      onWebsite(id, found !== undefined);
    }, t('websites.AddWebsiteTheWebsiteCouldNotBeAdded'));
  }

  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      {hosting && !hostingId && (
        <SelectField
          label={t('websites.AddWebsiteHosting')}
          required
          disabled={isBusy}
          value={hosting.id}
          options={hostings.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(chosenId) => change({ hostingId: chosenId })}
        />
      )}
      {/* An exploration can be cancelled also while a website is added. */}
      {hosting && (
        <CustomServerDiscovery hosting={hosting} isBusy={isBusy} onBusy={setDiscovering} />
      )}
      <fieldset disabled={isBusy} className="flex flex-col gap-3">
        {hosting && source ? (
          <>
            {proposed && proposed === chosen && (
              <p role="status">
                {t('common.AddWebsiteSuggestedWebsiteTemplate', { value1: proposed.hostname })}
              </p>
            )}
            {source.kind === 'found' && (
              <FoundWebsites
                hosting={hosting}
                source={source}
                chosen={chosen ? choiceOf(chosen) : ''}
                onChoose={(found) => change({ found })}
              />
            )}
            {source.kind === 'by-hand' && (
              <SiteGroundWebsiteFields hosting={hosting} draft={draft} onChange={change} />
            )}
            {source.kind === 'listed' && (
              <>
                <SelectField
                  key={hosting.id}
                  label={t('websites.AddWebsiteWebsite')}
                  required
                  value={chosenListed(source.websites, draft.found)?.id ?? ''}
                  options={source.websites.map(({ id, hostname }) => ({
                    value: id,
                    label: hostname,
                  }))}
                  onValueChange={(found) => change({ found })}
                />
                <p className="text-muted text-small">
                  {t('websites.AddWebsiteTrellaneWillVerifyWordPressAndAdd')}{' '}
                  {t('websites.connectingSetsPassword')}
                </p>
              </>
            )}
            {source.kind === 'none' && !isExploring(hosting) && (
              <p className="text-muted">{noWebsiteToAddHint(hosting)}</p>
            )}
            <Button
              variant="link"
              className="self-start"
              onClick={onManageHosting ?? (() => navigate('hosting-connection', hosting.id))}
            >
              {t('websites.AddWebsiteManageHosting')}
            </Button>
          </>
        ) : (
          <>
            <p>{t('websites.AddWebsiteConnectAHostingAccountFirstTo')}</p>
            <Button
              variant="outline"
              className="self-start"
              onClick={onManageHosting ?? (() => navigate('hostings'))}
            >
              {t('websites.AddWebsiteGoToHostings')}
            </Button>
          </>
        )}
        <Failure text={failure}>{offered}</Failure>
        {question}
        {isBusy && <Loading>{t('websites.AddWebsiteVerifyingAndAddingWebsite')}</Loading>}
        <DialogFooter>
          {onCancel && (
            <Button
              variant="outline"
              onClick={() => {
                forget();
                onCancel();
              }}
            >
              {t('websites.AddWebsiteCancel')}
            </Button>
          )}
          <Button type="submit" disabled={!canAdd || isDiscovering}>
            <BusyText
              busy={isBusy}
              idle={t(
                window.trellane
                  ? 'websites.AddWebsiteAddWebsite'
                  : 'common.WorkspacePanelsAddAndConnectWebsite',
              )}
              working={t('websites.AddWebsiteAddingWebsite')}
            />
          </Button>
        </DialogFooter>
      </fieldset>
    </form>
  );
}
