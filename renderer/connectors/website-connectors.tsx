/*
 * Loads a website's connectors and gives each a setting that starts from its entry. A conflict in
 * one of them leaves a notice here and loads the whole view again, which starts all settings anew
 * from the fresh entries. Figma references get a place of their own when no Figma connector is in
 * the list.
 */
import { useState } from 'react';
import { connectorRequests, type SiteConnectorsView } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, Loading, Section } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useNavigation, useTriedLoad } from '../window/index.ts';
import { ConnectorSetting } from './connector-setting.tsx';
import { FigmaReferences } from './figma-references.tsx';

/** Which accounts and properties a website uses. Give it a key of workspace and website. */
export function WebsiteConnectors({ orgId, siteId }: { orgId: string; siteId: string }) {
  const t = useT();
  const { navigate } = useNavigation();
  const [view, setView] = useState<SiteConnectorsView & { version: number }>();
  const [notice, setNotice] = useState('');
  // Only what the person asks for replaces what they type.
  const { failure, retry } = useTriedLoad(async (isWanted) => {
    const answer = await ask(connectorRequests.ofWebsite, { org: orgId, site: siteId });
    // The version goes 1, 2, 3 with each answer taken. It is part of the key of each setting, so
    // React drops the old one with its state and mounts another with the new `initial`.
    if (isWanted()) setView((before) => ({ ...answer, version: (before?.version ?? 0) + 1 }));
  }, '');

  if (!view)
    return failure ? (
      <Failure text={failure} retry={retry} retryText={t('connections.siteConnectorsTryAgain')} />
    ) : (
      <Loading>{t('connections.siteConnectorsLoading')}</Loading>
    );
  // The first case that holds wins: a disabled view says so even if it is also empty. With
  // connectors and the right to edit, this is false and nothing is drawn.
  const hint = view.disabled
    ? t('connections.siteConnectorsDisabled')
    : !view.connectors.length
      ? t('connections.siteConnectorsEmpty')
      : !view.canEdit && t('connections.siteConnectorsReadOnly');
  return (
    <Section title={t('connections.ConnectorsPanelConnectors')}>
      <p className="text-muted">{t('connections.siteConnectorsIntro')}</p>
      {notice && <p role="status">{errorText(notice)}</p>}
      {hint && <p>{hint}</p>}
      {view.connectors.map((entry) => (
        <ConnectorSetting
          key={`${entry.provider} ${view.version}`}
          place={{ org: orgId, site: siteId, provider: entry.provider }}
          initial={entry}
          canEdit={view.canEdit && !view.disabled}
          onConflict={(text) => {
            // Kept here because the setting that met the conflict is replaced after the reload,
            // and a message within it would go too.
            setNotice(text);
            retry();
          }}
        />
      ))}
      {!view.connectors.some(({ provider }) => provider === 'figma') && (
        <FigmaReferences org={orgId} site={siteId} isAlone />
      )}
      <Button variant="link" className="self-start" onClick={() => navigate('connectors')}>
        {t('connections.siteConnectorsManageAccounts')}
      </Button>
    </Section>
  );
}
