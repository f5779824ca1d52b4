export default {
  closeActivity: 'Stop the current activity and close Trellane?',
  keepOpen: 'Keep open',
  stopAndClose: 'Stop and close',
  terminalSetAside:
    'A program had replaced shared files of this website here. What it wrote lies in this terminal’s folder as: {names}',
  copyShowsPages:
    'This copy shows what visitors see. The website’s sign-in and administration are not part of it.',
  copyBack: 'Back to the website',
  workflowInForce: '{website}: the workflow is in force.',
  copyProven: '{website}: the copy on this computer is complete and proven.',
  studyComplete: '{website}: the Study is complete.',
  workNotBegun: '{website}: this could not begin. {reason}',
  nextStep: 'Go on with the next step, if there is one.',
} as const;
