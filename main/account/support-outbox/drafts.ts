import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { SupportDraft, SupportDraftRequest } from '../../../shared/bridge/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { readSealed, type SecretStorage, saveSealed } from './sealed-file.ts';

interface SupportDraftsOptions {
  /** Of these drafts alone. */
  folder: string;
  secrets: SecretStorage;
  /** Whether the secrets are safe on this computer. Without that, drafts end with the app. */
  usable: () => boolean;
  user: () => string | undefined;
}

/** Keeps what people are writing to support, so that it lies nowhere in the clear. */
export function createSupportDrafts({ folder, secrets, usable, user }: SupportDraftsOptions) {
  /** What could not be sealed on the disk. */
  const unsealed = new Map<string, string>();

  function keep(file: string, text: string) {
    unsealed.delete(file);
    try {
      if (text && usable()) return saveSealed(secrets, file, text);
    } catch {
      // The disk may be full.
    }
    if (text) unsealed.set(file, text);
    rmSync(file, { force: true });
  }

  function kept(file: string) {
    try {
      return unsealed.get(file) ?? ((usable() && readSealed(secrets, file)) || '');
    } catch {
      return '';
    }
  }

  const fileOf = (person: string, part: SupportDraftRequest['part']) =>
    join(folder, `${hashOf(person)}-${part}`);

  return {
    /** Keeps a part where it comes with a text, and answers what is kept of it. */
    handle({ part, text }: SupportDraftRequest): SupportDraft {
      const person = user();
      if (!person) return { text: '', endsWithApp: true };
      const file = fileOf(person, part);
      if (text !== undefined) keep(file, text);
      return { text: text ?? kept(file), endsWithApp: !usable() || unsealed.has(file) };
    },

    /** Others on this computer keep theirs. */
    forget(person: string) {
      keep(fileOf(person, 'words'), '');
      keep(fileOf(person, 'files'), '');
    },
  };
}
