// What a field lacks the browser says in the system's language, not the window's.
import { t } from '../language/index.ts';

const isField = (target: unknown): target is HTMLInputElement =>
  target instanceof Element && 'setCustomValidity' in target;

function problemOf({ type, min, max, minLength, validity }: HTMLInputElement): string {
  if (validity.valueMissing) return t('common.fieldMissing');
  if (validity.typeMismatch)
    return t(type === 'email' ? 'common.fieldNeedsEmail' : 'common.fieldNeedsAddress');
  if (validity.tooShort) return t('common.fieldTooShort', { count: minLength });
  return min && max ? t('common.fieldNeedsNumber', { min, max }) : '';
}

/** A text of our own counts as a fault, also once the field has what it lacked. */
const forget = (field: unknown) => isField(field) && field.setCustomValidity('');

function listen(name: string, listener: (event: Event) => void) {
  globalThis.window?.addEventListener(name, listener, { capture: true });
}

listen('invalid', ({ target }) => isField(target) && target.setCustomValidity(problemOf(target)));
listen('input', ({ target }) => forget(target));
// Enter in a field presses its form's button, too.
listen('click', ({ target }) => {
  const button = target instanceof Element ? target.closest('button') : undefined;
  for (const field of button?.form?.elements ?? []) forget(field);
});
