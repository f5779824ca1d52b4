import type { AppAction } from '../../shared/runs/index.ts';

/** Raised on the window with what an agent asks of the app. */
export const appActionEvent = 'trellane:app-action';

/** Where the agent spoke; nothing of it when the app itself asks. */
export type AppActionSource = { sourceOrgId: string; sourceChatId: string };
export type AppActionDetail = AppAction & Partial<AppActionSource>;
