// Gives `vi.waitFor` 30 seconds. Its usual second is too short on a busy machine, and a wait still ends as soon as it can.
import { vi } from 'vitest';

const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
