export { useLocale, useT } from './hooks.ts';
export { ofAllTexts } from './of-all-texts.ts';
export { applyLanguage, getLocale, readLanguage, saveLanguage, t } from './store.ts';
export { uiLabel } from './ui-label.ts';
export { errorText, hasPendingSignIn, ownedCopy } from './wording.ts';
