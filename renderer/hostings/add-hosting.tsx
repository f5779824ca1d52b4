/*
 * Asks for the name and provider of a new hosting and hands them to the parent, which does the
 * saving. The providers on offer depend on where the code runs, and each is sorted into one of
 * three groups by how it is connected. What is typed lives in a draft of the workspace, which is
 * discarded on cancelling or once the parent reports the hosting as added.
 */
import { type HostingProvider, providerOf } from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { AdmToolsInstead } from '../guided-connections/index.ts';
import { FormDialog, SelectField, TextField } from '../kit/index.ts';
import { ownedCopy, t, useT } from '../language/index.ts';
import { connectableProviders, isLedByAi, wayToConnect } from '../this-computer/index.ts';
import { useDraft, useWorkspace } from '../window/index.ts';

export type NewHosting = { name: string; provider: HostingProvider; requestId: string };

/**
 * This order is also the order of the groups in the select.
 */
const GROUPS = ['Simple connection', 'Connect with AI', 'Advanced setup'] as const;

/**
 * Being led by AI is tested first and wins over everything else. A provider that connects by token
 * is simple inside the app, and elsewhere only if it lists websites by account; all others are
 * advanced.
 */
function groupOf(provider: HostingProvider): (typeof GROUPS)[number] {
  if (isLedByAi(provider)) return 'Connect with AI';
  const { listsWebsites } = providerOf(provider);
  // Only the app gets at the token of an account; on the web, a server is set up by hand.
  const isSimple =
    wayToConnect(provider) === 'token' && (window.trellane || listsWebsites === 'account');
  return isSimple ? 'Simple connection' : 'Advanced setup';
}

/**
 * Providers without an entry get a general text from helpOf.
 */
const HELP: Partial<Record<HostingProvider, LabelKey>> = {
  'adm-tools': 'common.WorkspacePanelsConnectWithAnAPITokenThen',
  siteground: 'common.WorkspacePanelsSignInToSiteGroundTrellaneDiscovers',
};

function helpOf(provider: HostingProvider): string {
  const own = HELP[provider];
  if (own) return t(own);
  return isLedByAi(provider)
    ? t('common.WorkspacePanelsSignInToGoDaddyBrightfenDetects', {
        provider: providerOf(provider).name,
      })
    : t('common.WorkspacePanelsAdvancedSetupRequiresServerDetailsFrom');
}

type AddHostingProps = {
  isBusy: boolean;
  failure: string;
  /**
   * The parent must call onAdded once the hosting is saved, as that discards the draft. A refused
   * one thus keeps its name and provider for another try.
   */
  onAdd: (hosting: NewHosting, onAdded: () => void) => void;
  onCancel: () => void;
  onClose: () => void;
};

/** Names a hosting; how it is connected comes after that. */
export function AddHosting({ onAdd, ...dialog }: AddHostingProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  // The requestId is made with the draft and not on submitting, so sending the same draft again
  // carries the same id.
  const draft = useDraft<NewHosting>(`hosting:${orgId}`, () => ({
    name: '',
    provider: 'adm-tools',
    requestId: crypto.randomUUID(),
  }));
  const { name } = draft.fields;
  const providers = connectableProviders();
  // The provider in the draft may not be connectable here, even the initial one. The select then
  // shows manual, and onSubmit sends that same value instead of the one in the draft.
  const provider = providers.includes(draft.fields.provider) ? draft.fields.provider : 'manual';
  return (
    <FormDialog
      {...dialog}
      title={t('common.WorkspacePanelsAddHosting')}
      submit={t('common.WorkspacePanelsContinue')}
      working={t('common.WorkspacePanelsSaving')}
      cancel={t('common.WorkspacePanelsCancel')}
      onSubmit={() => onAdd({ ...draft.fields, provider }, draft.discard)}
      onCancel={() => {
        // Only cancelling discards here; onClose goes to the dialog as it is and leaves the draft
        // alone.
        draft.discard();
        dialog.onCancel();
      }}
    >
      <SelectField
        label={t('common.WorkspacePanelsProvider')}
        value={provider}
        options={GROUPS.flatMap((group) =>
          providers
            .filter((value) => groupOf(value) === group)
            .map((value) => ({
              value,
              label: ownedCopy(providerOf(value).name),
              group: ownedCopy(group),
            })),
        )}
        onValueChange={(next) => draft.edit({ provider: next as HostingProvider })}
      />
      <TextField
        label={t('common.WorkspacePanelsHostingName')}
        placeholder={t('common.WorkspacePanelsForExampleAcmeClientHosting')}
        required
        maxLength={100}
        value={name}
        onChange={({ target }) => draft.edit({ name: target.value })}
      />
      {!window.trellane && <p className="text-muted text-small">{helpOf(provider)}</p>}
      <AdmToolsInstead entry={ownedCopy(providerOf('manual').name)} />
    </FormDialog>
  );
}
