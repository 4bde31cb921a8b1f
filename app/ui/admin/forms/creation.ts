// Creates an entry only once. If a reply was lost, the entry may exist, so the next try looks for it first and then updates it.
import { isUnanswered } from '../frame/request.ts';

interface Named {
  name: string;
  address: string;
}

interface Creation<Entry> {
  /** True if an earlier try got no reply, so the entry may exist. */
  readonly open: boolean;
  /** If an earlier try has created the entry, `send` gets it and must update it instead of creating another. */
  save<Reply>(sent: Named, send: (made?: Entry) => Promise<Reply>): Promise<Reply>;
}

interface EntryList<Entry> {
  /** The entries that the page has already read. */
  known(): readonly Entry[] | null | undefined;
  read(): Promise<readonly Entry[]>;
  nameOf(entry: Entry): Named;
}

const sameAddress = (one: string, other: string) => (URL.parse(one)?.href ?? one) === (URL.parse(other)?.href ?? other);

export function creationIn<Entry extends { id: unknown }>({ known, read, nameOf }: EntryList<Entry>): Creation<Entry> {
  let isOurEntry: ((entry: Entry) => boolean) | null = null;
  return {
    get open() {
      return isOurEntry !== null;
    },
    async save(sent, send) {
      const entries = (!isOurEntry && known()) || (await read());
      const made = isOurEntry ? entries.find(isOurEntry) : undefined;
      try {
        const reply = await send(made);
        isOurEntry = null;
        return reply;
      } catch (error) {
        const ids = entries.map(entry => entry.id);
        if (made) isOurEntry = ({ id }) => id === made.id;
        else if (isUnanswered(error))
          isOurEntry = entry => {
            const { name, address } = nameOf(entry);
            return !ids.includes(entry.id) && name === sent.name && sameAddress(address, sent.address);
          };
        throw error;
      }
    },
  };
}
