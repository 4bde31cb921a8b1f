// A new entry whose reply was lost may have been made all the same. The next press looks for it instead of making a second one.
import { isUnanswered } from '../frame/request.ts';

interface Named {
  name: string;
  address: string;
}

interface Creation<Entry> {
  /** A try has no answer yet. */
  readonly open: boolean;
  /** `send` gets the entry that an earlier try has made, to be saved into. */
  save<Reply>(sent: Named, send: (made?: Entry) => Promise<Reply>): Promise<Reply>;
}

interface EntryList<Entry> {
  /** As they are known to the page. */
  known(): readonly Entry[] | null | undefined;
  read(): Promise<readonly Entry[]>;
  nameOf(entry: Entry): Named;
}

const sameAddress = (one: string, other: string) => (URL.parse(one)?.href ?? one) === (URL.parse(other)?.href ?? other);

export function creationIn<Entry extends { id: unknown }>({ known, read, nameOf }: EntryList<Entry>): Creation<Entry> {
  let isMade: ((entry: Entry) => boolean) | null = null;
  return {
    get open() {
      return isMade !== null;
    },
    async save(sent, send) {
      const entries = (!isMade && known()) || (await read());
      const made = isMade ? entries.find(isMade) : undefined;
      try {
        const reply = await send(made);
        isMade = null;
        return reply;
      } catch (error) {
        const ids = entries.map(entry => entry.id);
        if (made) isMade = ({ id }) => id === made.id;
        else if (isUnanswered(error))
          isMade = entry => {
            const { name, address } = nameOf(entry);
            return !ids.includes(entry.id) && name === sent.name && sameAddress(address, sent.address);
          };
        throw error;
      }
    },
  };
}
