import { z } from 'zod';

/**
 * The switches that belong to this computer rather than to the signed-in person. Whoever wants to be asked here, or their own
 * instructions left out, keeps it so, whatever others choose.
 */
export const deviceSettings = z.strictObject({
  /** Leave the person's own instructions, hooks and plugins out of AI runs. */
  brightfenOnly: z.boolean().default(false),
  autoInstallUpdates: z.boolean().default(true),
  /** Start AI runs in the tool's automatic permission mode. */
  autoPermissions: z.boolean().default(true),
});

export const deviceSettingsUpdate = z
  .strictObject({
    brightfenOnly: z.boolean().optional(),
    autoInstallUpdates: z.boolean().optional(),
    autoPermissions: z.boolean().optional(),
  })
  .refine((update) => Object.values(update).some((value) => value !== undefined), {
    error: 'Choose a setting to change.',
  });

export type DeviceSettings = z.infer<typeof deviceSettings>;
export type DeviceSettingsUpdate = z.infer<typeof deviceSettingsUpdate>;
