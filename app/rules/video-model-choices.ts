// A video model is chosen together with its resolution: one choice for each pair.

interface ChoosableModel {
  id: string;
  name?: string;
  label?: string;
  price?: number;
  variants?: readonly { resolution: string; label?: string; price: number }[];
}

export type ModelChoice<M extends ChoosableModel = ChoosableModel> = Omit<M, 'name' | 'price'> & {
  /** The catalog's own value. A request contains it and the model's id as two separate fields. */
  resolution: string;
  price: number;
  name: string;
  choiceKey: string;
};

const tierText = (variant: { resolution: string; label?: string }) =>
  variant.label || (/^\d+p$/i.test(variant.resolution) ? variant.resolution.toUpperCase() : variant.resolution);

function choicesOf<M extends ChoosableModel>(model: M): ModelChoice<M>[] {
  const tiers = new Map<string, { resolution: string; label?: string; price: number }>();
  for (const variant of model.variants ?? []) {
    if (variant.resolution && !tiers.has(variant.resolution)) tiers.set(variant.resolution, variant);
  }
  const name = model.name || model.label || model.id;
  const choice = (resolution: string, price: number, text: string) => ({
    ...model,
    resolution,
    price,
    name: text,
    choiceKey: JSON.stringify([model.id, resolution]),
  });
  if (!tiers.size) return [choice('', model.price ?? 0, name)];
  return [...tiers.values()].map(tier =>
    choice(tier.resolution, tier.price, tiers.size > 1 ? `${name} · ${tierText(tier)}` : name),
  );
}

export const DaveduVideoModelChoices = Object.freeze({
  expand: <M extends ChoosableModel>(models: readonly M[]): ModelChoice<M>[] => models.flatMap(choicesOf),
});
