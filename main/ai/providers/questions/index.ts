export { elicit, filledText } from './elicitation.ts';
export { details, type PermissionQuestion, permission, subjectOf } from './permission.ts';
export {
  type Ask,
  createOpenRequests,
  type InteractionOptions,
  type PermissionSettings,
  type ToolRequest,
  type ToolRequests,
  UnsupportedProviderRequest,
} from './requests.ts';
