/** What may be counted of the window: which screens are shown, and which of these controls are used there. */
const SCREEN_ACTIONS = {
  workspace: ['start_chat', 'send_message', 'stop_run', 'attach_image', 'open_context'],
  websites: ['add_website', 'open_website'],
  website_settings: ['connect_website', 'start_study', 'open_connection'],
  hostings: ['add_hosting', 'open_connection'],
  hosting_connection: ['connect_hosting', 'cancel_connection', 'retry_connection'],
  library: ['open_skill', 'search_skills'],
  schedules: ['create_schedule', 'open_schedule'],
  actions: ['open_action'],
  team: ['invite_member'],
  settings: ['connect_provider', 'check_updates'],
  account: ['sign_in', 'sign_out'],
} as const;
const COMMON_ACTIONS = ['click_button', 'click_link', 'submit_form'] as const;

export type UsageScreen = keyof typeof SCREEN_ACTIONS;
export type UsageAction =
  (typeof SCREEN_ACTIONS)[UsageScreen][number] | (typeof COMMON_ACTIONS)[number];
export type UsageSurface = 'web' | 'desktop';

interface Seen {
  readonly schema: 1;
  readonly surface: UsageSurface;
  readonly screen: UsageScreen;
}
export type UsageEvent =
  | (Seen & { readonly event: 'trellane_screen_view' })
  | (Seen & { readonly event: 'trellane_action'; readonly action: UsageAction });

const KEYS = {
  trellane_screen_view: ['schema', 'event', 'surface', 'screen'],
  trellane_action: ['schema', 'event', 'surface', 'screen', 'action'],
};

/**
 * The record when it is made of these words alone. No code of the input runs, and nothing else that it may hold, such
 * as a name or an id, gets through.
 */
export function parseUsageEvent(input: unknown): UsageEvent | undefined {
  try {
    const values = plainValues(input);
    const { schema, event, surface, screen, action } = values ?? {};
    if (!values || schema !== 1 || !(surface === 'web' || surface === 'desktop')) return undefined;
    if (!isNameOf(SCREEN_ACTIONS, screen) || !isNameOf(KEYS, event)) return undefined;
    const names = Object.keys(values);
    if (names.length !== KEYS[event].length || !names.every((name) => KEYS[event].includes(name)))
      return undefined;
    if (event === 'trellane_screen_view') return Object.freeze({ schema, event, surface, screen });
    const actions: readonly unknown[] = [...SCREEN_ACTIONS[screen], ...COMMON_ACTIONS];
    return actions.includes(action)
      ? Object.freeze({ schema, event, surface, screen, action: action as UsageAction })
      : undefined;
  } catch {
    return undefined;
  }
}

const isNameOf = <Table extends object>(table: Table, name: unknown): name is keyof Table =>
  typeof name === 'string' && Object.hasOwn(table, name);

function plainValues(input: unknown): Record<string, unknown> | undefined {
  if (typeof input !== 'object' || input === null || Array.isArray(input)) return undefined;
  const parent = Object.getPrototypeOf(input);
  // A record from another window has that window's own kind of object behind it.
  if (parent !== null && Object.getPrototypeOf(parent) !== null) return undefined;
  const values: Record<string, unknown> = {};
  for (const key of Reflect.ownKeys(input)) {
    const property = Object.getOwnPropertyDescriptor(input, key);
    if (typeof key !== 'string' || !property?.enumerable || !('value' in property))
      return undefined;
    values[key] = property.value;
  }
  return values;
}
