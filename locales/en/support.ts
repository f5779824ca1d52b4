export default {
  ContactSupportHowCanWeHelp: 'How can we help?',
  ContactSupportReportABugShareAnIdea: 'Report a bug, share an idea, or ask about Trellane.',
  ContactSupportRecentSupportSubmissions: 'Recent support submissions',
  ContactSupportWriteAnotherMessage: 'Write another message',
  ContactSupportSupportReceivedYourMessage: 'Support received your message',
  ContactSupportReference: 'Reference:',
  ContactSupportSendAnotherMessage: 'Send another message',
  ContactSupportYourEmail: 'Your email',
  ContactSupportMessage: 'Message',
  ContactSupportTellUsWhatSGoingOn: 'Tell us what’s going on…',
  ContactSupportMessageCategory: 'Message category',
  ContactSupportAttachFiles: 'Attach files',
  ContactSupportPNGJPEGOrTextUpTo: 'PNG, JPEG or text · up to 3 files, 2 MB each',
  ContactSupportOnlyAttachFilesYouWantTo:
    'Only attach files you want to share. Remove passwords and private information first.',
  ContactSupportRemoveLogs: 'Remove logs',
  ContactSupportRequest: 'Request:',
  ContactSupportKeepThisReferenceIfDeliveryRemains:
    '. Keep this reference if delivery remains uncertain.',
  ContactSupportEmailUs: 'Email us',
  ContactSupportReviewDiagnosticLogs: 'Review diagnostic logs',
  ContactSupportOnlyTheInformationBelowWillBe:
    'Only the information below will be attached: app version, platform, timestamps and diagnostic event codes. Chat content, files, passwords and website details are excluded.',
  ContactSupportDiagnosticReport: 'Diagnostic report',
  ContactSupportAttachTheseLogs: 'Attach these logs',
  ContactSupportDiagnosticsCouldNotBePreparedYou:
    'Diagnostics could not be prepared. You can still send your message.',
  ContactSupportWeCouldNotConfirmDeliveryYour:
    'We could not confirm delivery. Your draft is preserved. Retry checks the same request; it does not intentionally send a second copy.',
  ContactSupportNotConfirmedUntilQuit:
    'We could not confirm delivery. Your message stays here until you quit Trellane, as this computer has no safe place for it. Retry checks the same request; it does not intentionally send a second copy.',
  ContactSupportPendingOnThisDevice: 'Pending on this device',
  ContactSupportReceivedBySupport: 'Received by support',
  ContactSupportPreviousDeliveryUnconfirmed: 'Previous delivery unconfirmed',
  ContactSupportSubmissionDeclined: 'Submission declined',
  ContactSupportSupportReceivedYourMessage2: 'Support received your message.',
  ContactSupportSupportDeclinedThisSubmission: 'Support declined this submission.',
  ContactSupportDeliveryCouldNotBeConfirmedKeep:
    'Delivery could not be confirmed. Keep the reference shown above.',
  ContactSupportSavedOnThisDeviceTrellaneWill:
    'Saved on this device. Trellane will submit it when this account reconnects.',
  ContactSupportChooseUpToThreeAttachments: 'Choose up to three attachments.',
  ContactSupportCouldNotReadTheAttachments: 'Could not read the attachments.',
  ContactSupportPreparing: 'Preparing…',
  ContactSupportReviewAttachedLogs: 'Review attached logs',
  ContactSupportSendLogs: 'Send logs…',
  ContactSupportSending: 'Sending…',
  ContactSupportRetryRequest: 'Retry request',
  ContactSupportSendMessage: 'Send message',
  takeBack: 'Change it and send it again',
  category_bug: 'Bug',
  category_idea: 'Idea',
  category_question: 'Question',
  category_other: 'Other',
  messageNotKept:
    'There is no safe place here to keep your message with its files. Send it before you close Trellane.',
} as const;
