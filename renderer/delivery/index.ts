export { BranchSettings } from './branch-settings.tsx';
export { DeliverySettings } from './delivery-settings.tsx';
export { sameDelivery, stagingWebsite, type WorkflowRoute } from './routes.ts';
export { useDelivery, type WebsiteDelivery } from './use-delivery.ts';
