import { hashOf } from '../../shared/hash.ts';

export const isExtensionId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-p]{32}$/.test(value);

/** The id that Chrome gives to an extension whose manifest holds this public key. */
export const extensionIdOf = (key: string) =>
  hashOf(Buffer.from(key, 'base64'))
    .slice(0, 32)
    .replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
