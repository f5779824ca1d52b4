/*
 * Describes an object id as exactly 40 lower-case hexadecimal digits.
 */
import { z } from 'zod';

export const objectId = z.string().regex(/^[0-9a-f]{40}$/);
