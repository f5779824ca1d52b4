import { messages } from 'virtual:runtime-content';

/** How a website's changes reach production, with the name that the person reads. */
export const deliveryRoutes = {
  production: 'Direct to production',
  staging: 'Staging, then production',
  'local-production': 'Local first, then production',
  'local-first': 'Local first, then staging and production',
} as const;
export type DeliveryRoute = keyof typeof deliveryRoutes;

export interface SkillMessageOptions {
  recommend?: boolean;
  resume?: boolean;
  workflow?: DeliveryRoute;
}

/** The sentence that opens or resumes a skill's conversation. The main process saves it and the window
 * recognises it in saved messages, so both take it from here. */
export function skillMessage(skill: string, options: SkillMessageOptions = {}): string {
  const entry = messages[skill];
  if (!entry) throw new Error(`No opening message for ${skill}`);
  const sentence =
    (options.recommend && entry.recommend) || (options.resume && entry.resume) || entry.opening;
  return options.workflow
    ? sentence.replace('{workflow}', deliveryRoutes[options.workflow])
    : sentence;
}
