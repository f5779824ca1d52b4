import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import { t } from '../language/index.ts';

const STORAGE_KEY = 'trellane-ai-selection';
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

/** What a person starts with who has not chosen. */
export function defaultSelection(providers: readonly ProviderStatus[]): AiSelection | undefined {
  const codex = providers.find(({ id, connected }) => id === 'codex' && connected);
  if (codex?.models.some(({ id }) => id === PREFERRED_CODEX_MODEL))
    return { provider: 'codex', model: PREFERRED_CODEX_MODEL };
  const usable = providers.find(({ connected, models }) => connected && models.length > 0);
  const model = usable?.models.find(({ isDefault }) => isDefault) ?? usable?.models[0];
  return usable && model && { provider: usable.id, model: model.id };
}

/** The choice is the computer's: it outlives a sign-out. */
export function savedSelection(): AiSelection | undefined {
  try {
    const { provider, model } = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
    if ((provider === 'codex' || provider === 'claude-code') && typeof model === 'string')
      return { provider, model };
  } catch {}
}

export function saveSelection(selection: AiSelection) {
  localStorage.setItem(STORAGE_KEY, JSON.stringify(selection));
}
