import type { EyeMaskMode } from '../../rules/eye-mask.ts';

/** 8-bit red, green, blue and alpha, row by row. */
export interface Picture {
  pixels: Uint8Array;
  width: number;
  height: number;
}

/** Box (x, y, width, height), then two eyes, the nose tip and two mouth corners as x and y, then the score. */
export type FaceRow = number[];

export type FaceRegion = 'eyes' | 'mouth';

export interface Box {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

/** `x2` and `y2` are exclusive, but inclusive in the classic mode. */
export interface MaskRectangle extends Box {
  radius?: number;
  frontal?: boolean;
  region?: FaceRegion;
  variant?: 'A' | 'B';
  panel?: string;
}

export interface GridPanel {
  id: `${FaceRegion}-${'a' | 'b'}`;
  region: FaceRegion;
  variant: 'A' | 'B';
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface EyeMaskResult {
  /** The original bytes if nothing changed. */
  bytes: Uint8Array;
  mimeType?: string;
  changed: boolean;
  faces: number;
  rectangles: MaskRectangle[];
  width: number;
  height: number;
  declaration?: Box;
  panels?: GridPanel[];
}

export type EyeMaskWorkerRequest = { bytes: Uint8Array; mode?: EyeMaskMode | '' } | Uint8Array;
export type EyeMaskWorkerReply = ({ ok: true } & EyeMaskResult) | { ok: false; error: string };

export const NO_EYES = '未能定位参考图片眼部';
/** The helper program's error text for a face whose eyes it couldn't find. */
export const FACE_WITHOUT_EYES = '检测到人脸，但没有找到可遮挡的眼睛';
export const NETWORK_MISSING = '本机缺少人脸检测模型，无法处理参考图';
