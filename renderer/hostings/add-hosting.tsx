import { useState } from 'react';
import type { HostingProvider } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { FormDialog, SelectField, TextField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { hostingProviderNames } from './kinds.ts';

export type NewHosting = { name: string; provider: HostingProvider };

/** The app has a conversation that leads to Cloudways; on the web its server is set up by hand. */
const groups = (isDesktop: boolean): [string, HostingProvider[]][] => [
  ['Simple connection', ['adm-tools', ...(isDesktop ? (['cloudways'] as const) : [])]],
  ['Connect with AI', ['siteground', 'godaddy']],
  ['Advanced setup', [...(isDesktop ? [] : (['cloudways'] as const)), 'hetzner', 'manual']],
];

const HELP: Partial<Record<HostingProvider, LabelKey>> = {
  'adm-tools': 'common.WorkspacePanelsConnectWithAnAPITokenThen',
  siteground: 'common.WorkspacePanelsSignInToSiteGroundTrellaneDiscovers',
  godaddy: 'common.WorkspacePanelsSignInToGoDaddyBrightfenDetects',
};

type AddHostingProps = {
  isBusy: boolean;
  failure: string;
  onAdd: (hosting: NewHosting) => void;
  onCancel: () => void;
  onClose: () => void;
};

/** Names a hosting; how it is connected comes after that. */
export function AddHosting({ onAdd, ...dialog }: AddHostingProps) {
  const t = useT();
  const [provider, setProvider] = useState<HostingProvider>('adm-tools');
  const [name, setName] = useState('');
  const isDesktop = window.trellane !== undefined;
  return (
    <FormDialog
      {...dialog}
      title={t('common.WorkspacePanelsAddHosting')}
      submit={t('common.WorkspacePanelsContinue')}
      working={t('common.WorkspacePanelsSaving')}
      cancel={t('common.WorkspacePanelsCancel')}
      onSubmit={() => onAdd({ name, provider })}
    >
      <SelectField
        label={t('common.WorkspacePanelsProvider')}
        value={provider}
        options={groups(isDesktop).flatMap(([group, providers]) =>
          providers.map((value) => ({
            value,
            label: ownedCopy(hostingProviderNames[value]),
            group: ownedCopy(group),
          })),
        )}
        onValueChange={(next) => setProvider(next as HostingProvider)}
      />
      <TextField
        label={t('common.WorkspacePanelsHostingName')}
        placeholder={t('common.WorkspacePanelsForExampleAcmeClientHosting')}
        required
        maxLength={100}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      {!isDesktop && (
        <p className="text-muted text-small">
          {t(HELP[provider] ?? 'common.WorkspacePanelsAdvancedSetupRequiresServerDetailsFrom')}
        </p>
      )}
    </FormDialog>
  );
}
