/*
 * Turns the label of a pressed control into a usage event with an action from a fixed list; the
 * label itself is not part of the event. The known English labels are looked up in the text
 * catalogs, so that their translations lead to the same action. A candidate event then goes
 * through parseUsageEvent, which also decides whether the action belongs to the screen.
 */
import { catalogs, type Namespace } from '../../../locales/index.ts';
import type { UsageAction, UsageEvent, UsageScreen, UsageSurface } from '../../../shared/usage.ts';
import { parseUsageEvent } from '../../../shared/usage.ts';
import { ofAllTexts } from '../../language/index.ts';

const ENGLISH: Record<string, UsageAction> = {
  'New chat': 'start_chat',
  'New conversation': 'start_chat',
  'Attach screenshots': 'attach_image',
  'Attach images': 'attach_image',
  'Toggle website context': 'open_context',
  Send: 'send_message',
  'Send message': 'send_message',
  Stop: 'stop_run',
  'Stop response': 'stop_run',
  'Add website': 'add_website',
  'Add hosting': 'add_hosting',
  'Invite member': 'invite_member',
  'Check for updates': 'check_updates',
  'Sign out': 'sign_out',
  'Continue in browser': 'sign_in',
};

/** What the controls are called, in every language of the window. */
const namedActions = ofAllTexts(() => {
  // The English words go in first, so a label counts even if no catalog has it as a message.
  const actions = new Map<string, UsageAction>(Object.entries(ENGLISH));
  for (const space of Object.keys(catalogs.en) as Namespace[])
    for (const [name, message] of Object.entries(catalogs.en[space])) {
      const action = typeof message === 'string' ? ENGLISH[message] : undefined;
      if (!action) continue;
      // One message has the same space and name in each catalog: where the English text is "Add
      // website", its Ukrainian "Додати сайт" is entered for add_website too.
      for (const catalogue of Object.values(catalogs)) {
        const translation = catalogue[space][name];
        if (typeof translation === 'string') actions.set(translation, action);
      }
    }
  return actions;
});

/** What a press on a control counts as. Its label only chooses among the known words. */
export function controlUsageEvent(
  surface: UsageSurface,
  screen: UsageScreen,
  label: string,
  isLink: boolean,
): UsageEvent | undefined {
  const pressed = (action: UsageAction | undefined) =>
    parseUsageEvent({ schema: 1, event: 'trellane_action', surface, screen, action });
  // "Send" in the workspace gives send_message. On the actions screen that event is refused, and
  // the press counts as click_button. An unknown label has no action, is refused likewise, and
  // falls back in the same way.
  return pressed(namedActions().get(label)) ?? pressed(isLink ? 'click_link' : 'click_button');
}
