export default {
  closeActivity: 'Stop the current activity and close Trellane?',
  keepOpen: 'Keep open',
  stopAndClose: 'Stop and close',
} as const;
