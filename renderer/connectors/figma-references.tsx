/*
 * Lists the Figma references of one website and lets people with edit rights add, annotate, remove
 * and restore them. `useFigmaReferences` holds the list and its operations; the components here
 * render it and pass actions back. A row's key joins the reference id with its rebuild count, so a
 * stale row is mounted afresh and drops its old save queue. The link form keeps its own failure
 * and busy state, apart from the failure of the list.
 */
import { type FormEvent, useId, useState } from 'react';
import { FIGMA } from '../../shared/outside-origins.ts';
import { Button, Failure, formatDate, Input, Label, Loading } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useDraft } from '../window/index.ts';
import { connectorInfo } from './catalogue.ts';
import { FigmaReferenceRow, figmaReferenceName } from './figma-reference-row.tsx';
import { useFigmaReferences } from './use-figma-references.ts';

type FigmaReferencesProps = {
  org: string;
  site: string;
  /** The website has no Figma account that it could stand with. */
  isAlone?: boolean;
};

/** The Figma files and frames that a website remembers. Give it a key of workspace and website. */
export function FigmaReferences({ org, site, isAlone = false }: FigmaReferencesProps) {
  const t = useT();
  const list = useFigmaReferences({ org, site });
  const { summary, items, failure, notice, removed } = list;
  // False as well while the summary is still loading, so no form or notes field appears before the
  // rights are known.
  const editable = summary?.canEdit === true && !summary.disabled;
  // Standing alone, the section stays hidden while it loads, and also for a reader who can't edit
  // when the total is 0. With a total of 2 the same reader sees it, and a failure shows it in any
  // case. The hooks stand above this return because they must run on every render.
  if (isAlone && !failure && (!summary || (!summary.canEdit && !summary.total))) return null;

  // Alone it is a section of its own with a logo; otherwise it sits one heading level deeper and
  // goes without the logo.
  const Heading = isAlone ? 'h3' : 'h4';
  const Logo = isAlone ? connectorInfo('figma')?.icon : undefined;
  // The empty object lets this be read before there is a summary; `capture` is then undefined and
  // the overflow text is left out.
  const { capture } = summary ?? {};
  return (
    <section
      aria-label={t('connections.siteConnectorsFigmaReferences')}
      className="flex flex-col gap-3"
    >
      <header className="flex items-center gap-2">
        {Logo && <Logo size={18} aria-hidden />}
        <Heading className="text-strong">{t('connections.siteConnectorsFigmaReferences')}</Heading>
        <span className="text-muted">
          {summary && t('connections.siteConnectorsFigmaCount', { count: String(summary.total) })}
        </span>
      </header>
      <p className="text-muted">{t('connections.siteConnectorsFigmaIntro')}</p>
      <Failure
        text={failure}
        retry={list.readAgain}
        retryText={t('connections.siteConnectorsTryAgain')}
      />
      {!summary && !failure && <Loading>{t('connections.siteConnectorsFigmaLoading')}</Loading>}
      {summary && !summary.canEdit && !summary.disabled && (
        <p>{t('connections.siteConnectorsServerReferenceEdit')}</p>
      )}
      {capture && capture.found > capture.kept && (
        <p>
          {t('connections.siteConnectorsFigmaOverflow', {
            date: formatDate(capture.at),
            found: String(capture.found),
            kept: String(capture.kept),
          })}
        </p>
      )}
      {editable && <AddLink site={site} onAdd={list.add} />}
      <p role="status">
        {removed ? (
          <>
            {t('connections.siteConnectorsFigmaRemoved', { name: figmaReferenceName(removed) })}{' '}
            <Button variant="link" onClick={list.undo}>
              {t('connections.siteConnectorsFigmaUndo')}
            </Button>
          </>
        ) : (
          errorText(notice)
        )}
      </p>
      {summary && !items.length && <p>{t('connections.siteConnectorsFigmaEmpty')}</p>}
      <ul className="flex flex-col gap-4">
        {items.map((reference) => (
          <FigmaReferenceRow
            key={`${reference.id} ${list.rebuilt[reference.id] ?? 0}`}
            place={{ org, site }}
            reference={reference}
            editable={editable}
            onRemove={() => list.remove(reference)}
            onStale={(text) => list.rebuild(reference.id, text)}
          />
        ))}
      </ul>
      {summary?.next && (
        <Button
          variant="outline"
          className="self-start"
          disabled={list.isReading}
          onClick={list.showMore}
        >
          {t('connections.siteConnectorsFigmaMore')}
        </Button>
      )}
    </section>
  );
}

function AddLink({ site, onAdd }: { site: string; onAdd: (link: string) => Promise<void> }) {
  const t = useT();
  const id = useId();
  // The draft's name contains the website, so a half-typed link for one website doesn't turn up in
  // the form of another.
  const draft = useDraft(`figma link:${site}`, () => ({ link: '' }));
  const { link } = draft.fields;
  const [failure, setFailure] = useState('');
  const [isAdding, setAdding] = useState(false);

  async function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    const wanted = link.trim();
    // The button is disabled in these cases too, but this check also covers a submit that arrives
    // by another way, such as the Enter key.
    if (!wanted || isAdding) return;
    setAdding(true);
    setFailure('');
    try {
      // The field stays open to typing during this wait. `link` is still the text from the render
      // that submitted, so the draft is emptied if it equals that text and left alone if it has
      // changed. When adding fails, the edit is skipped and the link stays there to be corrected.
      await onAdd(wanted);
      // The next one may be there already.
      draft.edit((typed) => (typed.link === link ? { link: '' } : {}));
    } catch (reason) {
      setFailure((reason as Error).message);
    }
    // Reached after success and failure alike, since the catch above doesn't throw again.
    setAdding(false);
  }

  return (
    <form onSubmit={submit} className="form-field">
      <Label htmlFor={id}>{t('connections.siteConnectorsFigmaLink')}</Label>
      <div className="flex gap-2">
        <Input
          id={id}
          type="url"
          autoComplete="off"
          spellCheck={false}
          maxLength={2048}
          placeholder={`${FIGMA}/design/…`}
          aria-invalid={failure !== ''}
          value={link}
          onChange={(event) => {
            draft.edit({ link: event.target.value });
            // The message belonged to the link as it was, so the first change to it clears both
            // the text and the invalid mark.
            setFailure('');
          }}
        />
        <Button type="submit" disabled={isAdding || !link.trim()}>
          {t(
            isAdding
              ? 'connections.siteConnectorsFigmaAdding'
              : 'connections.siteConnectorsFigmaAdd',
          )}
        </Button>
      </div>
      <Failure text={failure} />
    </form>
  );
}
