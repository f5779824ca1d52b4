import { useState } from 'react';
import { Button, ConfirmDialog } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { ExistingWebsite, NewPasswordNeeded } from '../websites/index.ts';
import { useWorkspace } from '../window/index.ts';

interface Question {
  text: string;
  answer: (isAllowed: boolean) => void;
}

/**
 * Adds a website as far as nothing that works is lost: offers the entry that it has in the workspace already, beside the
 * sentence that says so, and asks before a new password cuts off others.
 */
export function useExisting(open: (siteId: string) => void) {
  const t = useT();
  const { data } = useWorkspace();
  const [siteId, setSiteId] = useState('');
  const [asked, setAsked] = useState<Question>();
  const site = data.sites.find(({ id }) => id === siteId);

  async function allowed(text: string): Promise<boolean> {
    const isAllowed = await new Promise<boolean>((answer) => setAsked({ text, answer }));
    setAsked(undefined);
    return isAllowed;
  }

  return {
    async offer<Result>(add: (newPassword?: boolean) => Promise<Result>): Promise<Result> {
      setSiteId('');
      try {
        return await add();
      } catch (error) {
        if (error instanceof NewPasswordNeeded && (await allowed(error.message))) return add(true);
        if (error instanceof ExistingWebsite) setSiteId(error.siteId);
        throw error;
      }
    },
    offered: site && (
      <Button variant="link" onClick={() => open(site.id)}>
        {t('websites.openWebsite', { name: site.name })}
      </Button>
    ),
    question: asked && (
      <ConfirmDialog
        title={t('websites.newPasswordQuestion')}
        description={ownedCopy(asked.text)}
        keep={t('websites.newPasswordKeep')}
        confirm={t('websites.newPasswordSet')}
        isBusy={false}
        onKeep={() => asked.answer(false)}
        onConfirm={() => asked.answer(true)}
      />
    ),
  };
}
