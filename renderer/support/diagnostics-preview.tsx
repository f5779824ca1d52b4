import type { SupportDiagnostics } from '../../shared/support-diagnostics.ts';
import { Button, Modal } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type DiagnosticsPreviewProps = {
  diagnostics: SupportDiagnostics;
  onAttach: () => void;
  onClose: () => void;
  /** The button that opened it was disabled meanwhile, and so has lost the focus. */
  returnFocus: () => HTMLElement | null;
};

/** Shows word for word what would be sent, before it is. */
export function DiagnosticsPreview({
  diagnostics,
  onAttach,
  onClose,
  returnFocus,
}: DiagnosticsPreviewProps) {
  const t = useT();
  return (
    <Modal
      title={t('support.ContactSupportReviewDiagnosticLogs')}
      description={t('support.ContactSupportOnlyTheInformationBelowWillBe')}
      onClose={onClose}
      returnFocus={returnFocus}
      footer={
        <Button
          onClick={() => {
            onAttach();
            onClose();
          }}
        >
          {t('support.ContactSupportAttachTheseLogs')}
        </Button>
      }
    >
      <section
        aria-label={t('support.ContactSupportDiagnosticReport')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard
        tabIndex={0}
        className="max-h-80 overflow-auto"
      >
        <pre className="text-small">{JSON.stringify(diagnostics, null, 2)}</pre>
      </section>
    </Modal>
  );
}
