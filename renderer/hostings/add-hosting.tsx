import { type FormEvent, useState } from 'react';
import type { HostingProvider } from '../../shared/cloud/index.ts';
import { BusyText, Button, Failure, Modal, SelectField, TextField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { hostingProviderNames } from './kinds.ts';

export type NewHosting = { name: string; provider: HostingProvider };

const GROUPS: readonly (readonly [string, readonly HostingProvider[]])[] = [
  ['Simple connection', ['adm-tools', 'cloudways']],
  ['Connect with AI', ['siteground', 'godaddy']],
  ['Advanced setup', ['hetzner', 'manual']],
];

type AddHostingProps = {
  isBusy: boolean;
  failure: string;
  onAdd: (hosting: NewHosting) => void;
  onClose: () => void;
};

/** Names a hosting; how it is connected comes after that. */
export function AddHosting({ isBusy, failure, onAdd, onClose }: AddHostingProps) {
  const t = useT();
  const [provider, setProvider] = useState<HostingProvider>('adm-tools');
  const [name, setName] = useState('');

  function submit(event: FormEvent) {
    event.preventDefault();
    onAdd({ name, provider });
  }

  return (
    <Modal title={t('common.WorkspacePanelsAddHosting')} busy={isBusy} onClose={onClose}>
      <form onSubmit={submit}>
        <fieldset disabled={isBusy} className="flex flex-col gap-3">
          <SelectField
            label={t('common.WorkspacePanelsProvider')}
            value={provider}
            options={GROUPS.flatMap(([group, providers]) =>
              providers.map((value) => ({
                value,
                label: hostingProviderNames[value],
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
          <Failure text={failure} />
          <div className="flex justify-end gap-2">
            <Button type="button" variant="outline" onClick={onClose}>
              {t('common.WorkspacePanelsCancel')}
            </Button>
            <Button type="submit">
              <BusyText
                busy={isBusy}
                idle={t('common.WorkspacePanelsContinue')}
                working={t('common.WorkspacePanelsSaving')}
              />
            </Button>
          </div>
        </fieldset>
      </form>
    </Modal>
  );
}
