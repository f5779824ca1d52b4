/*
 * Draws the search dialog: a text field, one list of results, a choice of website for saved
 * messages and a row that tells how the message search stands. Local results are worked out from
 * the workspace data and the query while the menu is open, and the messages that the search hook
 * finds follow them in the same list. A single index into that list is the highlight, moved by
 * arrow keys and pointer alike. Enter and click both end in choose, which confirms a message with
 * the cloud, carries out the target and closes the menu.
 */
import { type KeyboardEvent, memo, useCallback, useEffect, useId, useRef, useState } from 'react';
import {
  chatRequests,
  type SearchMatch,
  type WorkspaceSnapshot,
} from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  focusShown,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useWorkspace } from '../../window/index.ts';
import { GENERAL } from '../layout/index.ts';
import { useWorkbench, useWorkbenchState } from '../use-workbench.ts';
import { hiddenSites, localResults, messageResults, type Result, type Target } from './results.ts';
import { useMessageSearch } from './use-message-search.ts';

/** Finds actions, pages, websites, conversations and saved messages. */
export function CommandMenu() {
  const workbench = useWorkbench();
  const open = useWorkbenchState((state) => state.menuOpen);
  const selectedSite = useWorkbenchState(({ layout }) => layout.selectedSite);
  const onOpenChange = (menuOpen: boolean) => workbench.change({ menuOpen });
  const { data, orgId } = useWorkspace();
  const t = useT();
  const [query, setQuery] = useState('');
  const [highlight, setHighlight] = useState(0);
  // The selected website only gives the first value; later the scope changes through the select
  // alone.
  const [scope, setScope] = useState(selectedSite);
  const search = useMessageSearch({ open, orgId, scope, query, data });
  // A ref and not state, because a second Enter can come before the next render and must already
  // see it.
  const choosing = useRef(false);
  // Remembered until the dialog has closed, when it decides where the focus goes.
  const choseMessage = useRef(false);
  const listId = useId();
  const field = useRef<HTMLInputElement>(null);
  const messages = messageResults(data, search.matches);
  // Messages stand last, so those that arrive late do not shift the local results under the
  // highlight.
  const results = open ? [...localResults(data, query), ...messages] : [];

  // The general name also stands in for a website that is no longer in the data.
  const scopeName =
    data.sites.find(({ id }) => id === scope)?.name ?? t('common.CommandMenuGeneral');

  // Keeps its identity between renders; a new function each time would make the memo of
  // SearchScope useless.
  const changeScope = useCallback((next: string) => {
    setScope(next);
    setHighlight(0);
  }, []);

  function startOver() {
    setQuery('');
    setHighlight(0);
  }

  async function choose(result: Result | undefined) {
    if (!result || choosing.current) return;
    choosing.current = true;
    // Taken before the wait and asked after it: a choice that was overtaken meanwhile neither
    // moves the window nor shows an error.
    const isCurrent = search.takeTicket();
    try {
      // Other targets are carried out without asking the cloud; a message that was found may have
      // gone since, and a failure here leaves the menu open with an error.
      if (result.target.kind === 'message') await confirmMessage(orgId, result.target.match);
      if (!isCurrent()) return;
      choseMessage.current = result.target.kind === 'message';
      carryOut(result.target);
      startOver();
      search.forget();
      onOpenChange(false);
    } catch {
      if (isCurrent()) search.fail(t('common.CommandMenuThatSavedMessageIsNoLonger'));
    } finally {
      // Released after a failure too, so that another result can be chosen.
      choosing.current = false;
    }
  }

  function carryOut(target: Target) {
    switch (target.kind) {
      case 'new-chat':
        return workbench.tabs.addTab();
      case 'page':
        return workbench.navigate(target.page);
      case 'site':
        return workbench.chooseInMenu((tabs) => tabs.chooseSite(target.siteId));
      case 'chat':
        return workbench.chooseInMenu((tabs) => tabs.chooseChat(target.chat));
      case 'message':
        return workbench.openMessage(target.match);
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    // The highlight wraps at both ends. With 5 results, down from 4 gives 5 % 5 = 0, and up from 0
    // gives (0 + 5 - 1) % 5 = 4. Without results the remainder would be NaN, so it goes to 0.
    const count = results.length;
    // In an empty list this passes undefined, which choose ignores.
    if (event.key === 'Enter') choose(results[highlight]);
    else if (event.key === 'ArrowDown') setHighlight(count ? (highlight + 1) % count : 0);
    else if (event.key === 'ArrowUp') setHighlight(count ? (highlight + count - 1) % count : 0);
    else return;
    // Reached for the three handled keys only. It keeps the arrows from moving the caret in the
    // field, while other keys type as usual.
    event.preventDefault();
  }

  return (
    <Dialog
      open={open}
      onOpenChange={(next) => {
        // The query lives in this component and not in the dialog's content, so closing alone
        // would not clear it.
        if (!next) startOver();
        onOpenChange(next);
      }}
    >
      <DialogContent
        className="command-menu"
        showCloseButton={false}
        onCloseAutoFocus={(event) => {
          // Stops the dialog from placing the focus itself, as the lines below choose the place.
          event.preventDefault();
          // One that is still being read gets the focus when it is there.
          if (choseMessage.current) focusShown('[data-match]');
          else workbench.menuClosed();
          // Reset for the next closing, which may come without a message having been chosen.
          choseMessage.current = false;
        }}
      >
        <DialogTitle className="sr-only">{t('common.CommandMenuSearchTrellane')}</DialogTitle>
        <DialogDescription className="sr-only">
          {t('common.CommandMenuFindAWebsiteConversationSavedMessage')}
        </DialogDescription>
        <input
          ref={field}
          className="command-query"
          role="combobox"
          aria-expanded={results.length > 0}
          aria-controls={listId}
          aria-activedescendant={results[highlight] && `${listId}-${highlight}`}
          aria-label={t('common.CommandMenuSearchTrellane')}
          placeholder={t('common.CommandMenuSearchTitlesSavedMessagesAndActions')}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            // The new query brings another list, in which the old index could point at a different
            // result or past the end.
            setHighlight(0);
          }}
          onKeyDown={onKeyDown}
        />
        <SearchScope data={data} scope={scope} onScope={changeScope} />
        <div className="command-results">
          <div
            id={listId}
            role="listbox"
            aria-label={t('common.CommandMenuSearchResults')}
            hidden={results.length === 0}
          >
            {results.map((result, index) => (
              <ResultOption
                key={result.id}
                id={`${listId}-${index}`}
                result={result}
                query={query.trim()}
                isHighlighted={index === highlight}
                onHighlight={() => setHighlight(index)}
                onChoose={() => choose(result)}
              />
            ))}
          </div>
          {results.length === 0 && !search.searching && !search.error && (
            <p className="p-4 text-center text-muted">
              {search.tooShort || search.tooLong
                ? t('common.CommandMenuNoResultsFound')
                : t('common.CommandMenuNoResultsFoundIn', { name: scopeName })}
            </p>
          )}
        </div>
        <SearchStatus
          search={search}
          count={messages.length}
          onAsk={() => field.current?.focus()}
        />
        <footer className="flex flex-wrap gap-x-4 px-4 py-2 text-faint text-tiny">
          <span>{t('common.CommandMenuToNavigate')}</span>
          <span>{t('common.CommandMenuToOpen')}</span>
          <span>{t('common.keyNextArea')}</span>
          <span>{t('common.keyRowButtons')}</span>
        </footer>
      </DialogContent>
    </Dialog>
  );
}

/** Fails when the conversation no longer holds the message. */
async function confirmMessage(orgId: string, match: SearchMatch) {
  // Reads the messages of the whole conversation and looks for the id. A request that fails is
  // treated like a missing message, as choose catches both.
  const { messages } = await ask(chatRequests.messages, { org: orgId, chat: match.chat_id });
  if (!messages.some(({ id }) => id === match.message_id)) throw new Error('The message is gone.');
}

type ResultOptionProps = {
  id: string;
  result: Result;
  query: string;
  isHighlighted: boolean;
  onHighlight: () => void;
  onChoose: () => void;
};

function ResultOption({
  id,
  result,
  query,
  isHighlighted,
  onHighlight,
  onChoose,
}: ResultOptionProps) {
  const option = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With 'nearest' an option in full view does not scroll, so the list mostly stays still under
    // the pointer.
    if (isHighlighted) option.current?.scrollIntoView({ block: 'nearest' });
  }, [isHighlighted]);
  // The highlight follows a pointer that moves, not one that is merely entered: rows that the
  // arrow keys scroll beneath a resting pointer do not take it.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text field has the keyboard
    // biome-ignore lint/a11y/useFocusableInteractive: the text field keeps the focus
    <div
      ref={option}
      id={id}
      role="option"
      aria-selected={isHighlighted}
      className="command-result"
      onPointerMove={() => isHighlighted || onHighlight()}
      onClick={onChoose}
    >
      <span className="min-w-0 flex-1">
        <span className="block truncate">{result.title}</span>
        {result.snippet && (
          <span className="line-clamp-2 text-muted text-small">
            <Marked text={result.snippet} query={query} />
          </span>
        )}
      </span>
      <span className="text-muted text-tiny">{result.category}</span>
    </div>
  );
}

/** The text with the words that were looked for marked. */
function Marked({ text, query }: { text: string; query: string }) {
  // Signs with a meaning in patterns are escaped, and any run of spaces matches any other. The
  // query "a.b  c" becomes "a\.b\s+c", which splits "See A.B c now" into "See ", "A.B c" and "
  // now", with the match at index 1. Escaping the brackets also leaves the outer group as the only
  // one, on which the odd places depend. The query arrives trimmed, or a space at its edge would
  // have to match too.
  const words = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s+/g, '\\s+');
  // Split by a group, the matches stand at the odd places.
  return text.split(new RegExp(`(${words})`, 'i')).map((part, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts have no other name
    index % 2 ? <mark key={index}>{part}</mark> : part,
  );
}

type SearchScopeProps = {
  data: WorkspaceSnapshot;
  scope: string;
  onScope: (scope: string) => void;
};

/** Drawn by itself: its list of websites can be long, and a letter in the field does not change it. */
const SearchScope = memo(({ data, scope, onScope }: SearchScopeProps) => {
  const t = useT();
  const label = useId();
  // Left out of the choice below, though the data still lists them.
  const hidden = hiddenSites(data);
  return (
    <div className="flex items-center gap-2 px-4 py-2 text-muted text-small">
      <span id={label}>{t('common.CommandMenuSavedMessagesIn')}</span>
      <Select value={scope} onValueChange={onScope}>
        <SelectTrigger size="sm" aria-labelledby={label}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={GENERAL}>{t('common.CommandMenuGeneral')}</SelectItem>
          {data.sites
            .filter(({ id }) => !hidden.has(id))
            .map(({ id, name }) => (
              <SelectItem key={id} value={id}>
                {name}
              </SelectItem>
            ))}
        </SelectContent>
      </Select>
    </div>
  );
});

type SearchStatusProps = {
  search: ReturnType<typeof useMessageSearch>;
  /**
   * Counts the saved messages alone, without the local results that share the list.
   */
  count: number;
  /** The pressed button can't keep the keyboard. */
  onAsk: () => void;
};

function SearchStatus({ search, count, onAsk }: SearchStatusProps) {
  const t = useT();
  const { searching, error, nextCursor } = search;
  return (
    <div
      className="flex items-center gap-2 border-active border-t px-4 pt-2 text-muted text-small"
      aria-live="polite"
    >
      {searching && t('common.CommandMenuSearchingSavedMessages')}
      {!searching && statusText()}
      {!searching && error && (
        <Button
          variant="link"
          size="sm"
          onClick={() => {
            // The focus moves first, because this button is drawn only while no search is running
            // and would take the keyboard along when it goes.
            onAsk();
            search.retry();
          }}
        >
          {t('common.CommandMenuTryAgain')}
        </Button>
      )}
      {nextCursor && (
        <Button
          variant="link"
          size="sm"
          disabled={searching}
          onClick={() => {
            // Here the button stays but is disabled during the search, and so can't hold the focus
            // either.
            onAsk();
            search.search(nextCursor);
          }}
        >
          {t('common.CommandMenuMoreMatches')}
        </Button>
      )}
    </div>
  );

  function statusText() {
    // The first case that applies wins. The count appears only without an error and with a query
    // of a fitting length, so a query that is too short is not reported as having no matches.
    if (error) return error;
    if (search.tooLong) return t('common.CommandMenuUseUpTo160CharactersFor');
    if (search.tooShort) return t('common.CommandMenuTypeAtLeast3CharactersTo');
    return t('chat.searchMatchCount', { count });
  }
}
