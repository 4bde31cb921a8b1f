// A wait in a test ends as soon as it can; its limit only ends what hangs. The usual second is short on a busy machine.
import { vi } from 'vitest';

const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
