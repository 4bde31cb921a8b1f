// The model that the next video is ordered with. The select holds the choice; until it is filled, the stored one counts.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { element } from '../elements.ts';
import { storageGet } from '../storage.ts';

export const selectedDerodoModel = (): string => (element('derodoModel')?.value || storageGet(storedKeys.videoModel)).trim();
