export type ProviderId = 'claude-code' | 'codex';

export interface ProviderModel {
  id: string;
  label: string;
  isDefault: boolean;
  efforts: string[];
  defaultEffort?: string;
}

/** An AI tool on this computer. One that is not connected lists no models and says why in its label. */
export interface ProviderStatus {
  id: ProviderId;
  name: string;
  installed: boolean;
  connected: boolean;
  label: string;
  models: ProviderModel[];
  accountEmail?: string;
  canSignOut?: boolean;
  version?: string;
}

/** The AI tool and model that a person chose. */
export interface AiSelection {
  provider: ProviderId;
  model: string;
}
