import { z } from 'zod';

const isPrintable = (text: string) =>
  [...text].every((character) => character >= ' ' && character !== '\u007f');

/** A path inside a repository that cannot leave it. */
export const relativeFile = z
  .string()
  .min(1)
  .max(1024)
  .refine((path) => isPrintable(path) && !path.includes('\\'))
  .refine((path) => path.split('/').every((part) => part && part !== '.' && part !== '..'));

export const imageName = z
  .string()
  .min(1)
  .max(160)
  .refine((name) => isPrintable(name) && !/[/\\]/.test(name));
