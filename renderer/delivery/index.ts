export { BranchSettings } from './branch-settings.tsx';
export { DeliverySettings } from './delivery-settings.tsx';
export { stagingWebsite, type WorkflowRoute } from './routes.ts';
export { SetupState } from './setup-state.tsx';
export { useDelivery, type WebsiteDelivery } from './use-delivery.ts';
