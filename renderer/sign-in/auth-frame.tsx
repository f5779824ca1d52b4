import type { ReactNode } from 'react';
import { PRODUCT_PAGE } from '../../shared/product.ts';
import { useT } from '../language/index.ts';
import logo from '../logo.svg';
import desktopWorkspace from './desktop-workspace.webp';

type AuthFrameProps = { title?: string; home?: string; footer?: ReactNode; children: ReactNode };

/** The frame of every page that signs somebody in: the content, and beside it what Trellane is. */
export function AuthFrame({ title, home, footer, children }: AuthFrameProps) {
  const t = useT();
  const isApp = Boolean(window.trellane);
  return (
    <div className="grid h-full lg:grid-cols-2">
      {/* The app's own window is moved here, and has the system's buttons here. */}
      {isApp && <div className="fixed inset-x-0 top-0 h-9 [-webkit-app-region:drag]" />}
      <main className={`flex min-h-0 flex-col overflow-auto p-6 ${isApp ? 'pt-12' : ''}`}>
        <a
          href={home ?? (isApp ? '#/' : '/')}
          className="flex items-center gap-2 self-start outline-offset-4"
        >
          <img src={logo} alt="" className="size-6" />
          <span className="text-muted">
            <strong className="font-semibold text-large text-strong">Trellane </strong>
            {t('settings.AuthPageByBrightfen')}
          </span>
        </a>
        <div className="m-auto flex w-full max-w-90 flex-col gap-4 py-6">
          {title && <h1 className="font-semibold text-strong text-title">{title}</h1>}
          {children}
          {footer}
        </div>
      </main>
      <aside
        aria-label={t('settings.AuthFrameAboutTrellane')}
        className="hidden flex-col justify-center gap-3 border-line border-l bg-side p-12 lg:flex"
      >
        <img
          src={desktopWorkspace}
          alt={t('settings.AuthFrameTrellaneSDesktopWorkspaceWithWebsite')}
          width={1600}
          height={1039}
          loading="lazy"
          className="mb-3 h-auto w-full rounded-lg border border-line"
        />
        <h2 className="text-balance font-semibold text-strong text-title">
          {t('settings.AuthFrameAWorkspaceWhereAiHelpsWith')}
        </h2>
        <p className="text-muted">{t('settings.AuthFrameAskTrellaneToChangeCopyPages')}</p>
        <a
          href={PRODUCT_PAGE}
          target="_blank"
          rel="noopener noreferrer"
          className="self-start text-accent hover:underline"
        >
          {t('settings.AuthFrameLearnMore')}
        </a>
      </aside>
    </div>
  );
}
