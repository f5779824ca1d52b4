/** Whether the person lets the app use this browser, and whether it does so now. */
const ENABLED = 'enabled';
const CONNECTED = 'connected';

const { local, session } = chrome.storage;

export const isEnabled = async () => (await local.get(ENABLED))[ENABLED] === true;
export const enable = (enabled: boolean) => local.set({ [ENABLED]: enabled });

export const isConnected = async () => (await session.get(CONNECTED))[CONNECTED] === true;
export const showConnected = (connected: boolean) => session.set({ [CONNECTED]: connected });

/** Calls the listener whenever one of the two may have changed. */
export const onSettingChanged = (listener: () => void) => {
  for (const area of [local, session]) area.onChanged.addListener(listener);
};
