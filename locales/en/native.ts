export default {
  closeActivity: 'Stop the current activity and close Trellane?',
  keepOpen: 'Keep open',
  stopAndClose: 'Stop and close',
  terminalSetAside:
    'A program had replaced shared files of this website here. What it wrote lies in this terminal’s folder as: {names}',
  copyShowsPages:
    'This copy shows what visitors see. The website’s sign-in and administration are not part of it.',
  copyBack: 'Back to the website',
} as const;
