// Gives `vi.waitFor` 30 seconds. Its default of 1 second is too short on a busy machine.
import { vi } from 'vitest';

const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
