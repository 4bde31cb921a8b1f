// What a page finds in the browser and the simulated document lacks.
import 'fake-indexeddb/auto';
