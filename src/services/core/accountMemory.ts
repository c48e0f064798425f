/**
 * Keeps what the backend has said about the signed-in account, so that it still counts when the agent starts during an outage.
 * Otherwise the household could not watch its films then.
 */
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { isSignedInAs, knownAccount } from '../../session/auth.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';

interface AccountMemory {
  /** Returns what was stored last, also by an earlier run; undefined if that was for another account. */
  recall(): unknown;
  store(content: unknown): void;
}

export function createAccountMemory(fileName: string): AccountMemory {
  const file = createStateFile<{ account: string | null; content?: unknown }>({
    path: () => join(appHome(), '.trevik', fileName),
    parse: (stored) => {
      const { account, content } = asRecord(stored);
      return { account: textOrNull(account), content };
    },
    secret: true,
    onWriteError: (error) => console.warn(`[accountMemory] could not store ${fileName}`, error),
  });
  return {
    recall() {
      const { account, content } = file.load();
      return account !== null && isSignedInAs(account) ? content : undefined;
    },
    store(content) {
      const account = knownAccount();
      if (account !== null) file.save({ account, content });
    },
  };
}
