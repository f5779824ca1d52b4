import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import { t } from '../language/index.ts';

const CHOSEN = 'trellane-ai-selection';
/** What the person has last been able to write with, chosen or not. */
const USED = 'trellane-ai-used';
const PREFERRED_CODEX_MODEL = 'gpt-6-astra';

/** The AI tools before the main process has told of them; on the web they stay so. */
export function initialProviders(desktop: boolean): ProviderStatus[] {
  const unknown = { installed: false, connected: false, models: [] };
  const elsewhere = () => t('common.aimodelsConnectInTheMacApp');
  return [
    {
      ...unknown,
      id: 'claude-code',
      name: 'Claude',
      get label() {
        return desktop ? t('common.aimodelsCheckingClaudeCode') : elsewhere();
      },
    },
    {
      ...unknown,
      id: 'codex',
      name: 'ChatGPT',
      get label() {
        return desktop ? t('common.aimodelsCheckingCodex') : elsewhere();
      },
    },
  ];
}

/** What a person works with who has not chosen. Their tool stays theirs while an update has taken it away. */
export function defaultSelection(providers: readonly ProviderStatus[]): AiSelection | undefined {
  const codex = providers.find(({ id, connected }) => id === 'codex' && connected);
  if (codex?.models.some(({ id }) => id === PREFERRED_CODEX_MODEL))
    return { provider: 'codex', model: PREFERRED_CODEX_MODEL };
  const usable = providers.find(({ connected, models }) => connected && models.length > 0);
  const model = usable?.models.find(({ isDefault }) => isDefault) ?? usable?.models[0];
  if (usable && model) return { provider: usable.id, model: model.id };
  const used = read(USED);
  const isAway = providers.some(({ id, mayComeBack }) => mayComeBack && id === used?.provider);
  return isAway ? used : undefined;
}

/** The choice is the computer's: it outlives a sign-out. */
export const savedSelection = () => read(CHOSEN);
export const saveSelection = (selection: AiSelection) => keep(CHOSEN, selection);
export const noteUsed = (selection: AiSelection) => keep(USED, selection);

function read(key: string): AiSelection | undefined {
  try {
    const { provider, model } = JSON.parse(localStorage.getItem(key) ?? '{}');
    if ((provider === 'codex' || provider === 'claude-code') && typeof model === 'string')
      return { provider, model };
  } catch {}
}

const keep = (key: string, selection: AiSelection) =>
  localStorage.setItem(key, JSON.stringify(selection));
