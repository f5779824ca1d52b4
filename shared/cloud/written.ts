import { z } from 'zod';

// What people write into forms in several places. Each says in a sentence of its own what does not fit.

export const WHOLE_EMAIL = 'Enter a whole e-mail address, such as ann@company.example.';
const WHOLE_ADDRESS = 'Enter the website’s whole address, such as https://shop.example.';

export const emailAddress = z.string().trim().max(254, WHOLE_EMAIL).pipe(z.email(WHOLE_EMAIL));

/** On one line: names stand in documents that agents follow, and another line there would be one of these. */
export const writtenName = (most: number) =>
  z
    .string()
    .overwrite((name) => name.replace(/[\p{Cc}\u2028\u2029]+/gu, ' '))
    .trim()
    .min(1, 'Enter a name.')
    .max(most, `A name takes at most ${most} characters.`);

/** A shell would carry these out where an agent writes the address into a command. */
const SHELL_SIGNS = /["'`$&;|<>(){}!]/g;
const encoded = (sign: string) => `%${sign.charCodeAt(0).toString(16)}`;

/** All agents of a workspace read it, so that it has no room for more than where the website is. */
export const websiteUrl = z
  .url({ protocol: /^https?$/, error: WHOLE_ADDRESS })
  .overwrite((url) => url.replace(/[?#].*/s, '').replace(SHELL_SIGNS, encoded))
  .regex(/^\S{1,300}$/, WHOLE_ADDRESS);

export const writtenNotes = z.string().max(4000, 'The notes take at most 4,000 characters.');

/** What a website wants of an agent or a skill, beyond their own instructions. */
export const websiteWishes = z
  .string()
  .max(12_000, 'What you add for the website takes at most 12,000 characters.');

export const accessToken = z
  .string()
  .min(16, 'Paste the whole access token.')
  .max(4096, 'Paste the access token alone.');
