import { z } from 'zod';
import { id } from './request.ts';

export const deliveryMode = z.enum(['production', 'staging', 'local-production', 'local-first']);
export type DeliveryMode = z.infer<typeof deliveryMode>;

/** Whether changes are checked on a staging website before they reach the live one. */
export const stagingRoute = (mode: DeliveryMode | undefined) =>
  mode === 'staging' || mode === 'local-first';

/** Whether changes begin on a copy of the website on somebody's computer. */
export const localRoute = (mode: DeliveryMode | undefined) =>
  mode === 'local-production' || mode === 'local-first';

/** How changes reach a website. It always comes back exactly as the person chose it, blanks included. */
export const delivery = z.strictObject({
  mode: deliveryMode,
  stagingSiteId: id.nullable(),
  instructions: z.string().max(6000, 'The instructions take at most 6,000 characters.'),
});
export type Delivery = z.infer<typeof delivery>;
