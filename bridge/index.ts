import { contextBridge, ipcRenderer } from 'electron';
import { STUDY_MEMBERS, TRELLANE_MEMBERS } from '../shared/bridge-members.ts';
import { bridgeObject } from './objects.ts';

contextBridge.exposeInMainWorld('trellane', {
  desktop: true,
  ...bridgeObject(TRELLANE_MEMBERS, ipcRenderer),
});
contextBridge.exposeInMainWorld('trellaneStudy', bridgeObject(STUDY_MEMBERS, ipcRenderer));
