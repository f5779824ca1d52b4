import { BRIDGE_PROTOCOL, EXTENSION_STATUS } from '../shared/browser-bridge.ts';
import { connect, disconnect } from './connection.ts';
import { isEnabled } from './setting.ts';

const { alarms, runtime, storage } = chrome;

// The browser ends this program when it has been idle for a while, and starts it again for these events.
for (const event of [
  runtime.onStartup,
  runtime.onInstalled,
  storage.local.onChanged,
  alarms.onAlarm,
])
  event.addListener(() => void followSetting());

runtime.onMessageExternal.addListener((message, _sender, answer) => {
  if (message?.type === EXTENSION_STATUS)
    answer({ installed: true, protocolVersion: BRIDGE_PROTOCOL });
});

async function followSetting() {
  if (await isEnabled()) {
    connect();
    // For when the app was not installed yet, or this program ended without a word.
    await alarms.create('connect', { periodInMinutes: 0.5 });
  } else {
    disconnect();
    await alarms.clear('connect');
  }
}
