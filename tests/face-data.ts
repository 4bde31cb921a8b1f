// The face network and two photographs aren't part of the repository: DAVEDU_FACE_DATA names their folder.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { faceModel } from '../scripts/face-network.mjs';

const folder = process.env['DAVEDU_FACE_DATA'] ?? '';
export const frontalPortrait = join(folder, 'astronaut.png');
export const turnedHead = join(folder, 'camera.png');

/** What is missing; empty if everything is there. */
export const lacksFaceData =
  faceModel() && [frontalPortrait, turnedHead].every(existsSync)
    ? ''
    : 'the face network and its photographs in DAVEDU_FACE_DATA';
