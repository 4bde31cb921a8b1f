export interface ChoosableModel {
  id: string;
  name?: string;
  label?: string;
  price?: number;
  variants?: readonly { resolution: string; label?: string; price: number }[];
}
export type ModelChoice<M extends ChoosableModel = ChoosableModel> = M & {
  resolution: string;
  price: number;
  name: string;
  choiceKey: string;
};

export const DaveduVideoModelChoices = Object.freeze({
  expand<M extends ChoosableModel>(_models: readonly M[]): ModelChoice<M>[] {
    throw new Error('not written yet');
  },
});

export const DaveduVideoModelPicker = {
  sync(): void {
    throw new Error('not written yet');
  },
};
