/*
 * Works out prices as unit price times the quantity that the billing mode counts for the duration,
 * then times the number of generations.
 */
import { billingUnit } from '../../../rules/prices.ts';
import { element } from '../elements.ts';
import { modelBillingModeFor } from './catalog.ts';
import { modelDurationsFor, modelUnitPriceFor } from './checks.ts';

/**
 * The field holds milliseconds: "5000" counts as 5 if the model allows 5. Otherwise the last
 * listed duration is used, or 0 if none is listed.
 */
export function modelDurationSecondsFor(model: string): number {
  const allowed = modelDurationsFor(model);
  const chosen = Number(element('duration')?.value) / 1000;
  return allowed.includes(chosen) ? chosen : (allowed.at(-1) ?? 0);
}

/** Multiplies whole millionths, so that rounding errors don't change the price. */
const times = (amount: number, quantity: number) => (Math.round(amount * 1_000_000) * quantity) / 1_000_000;

export const modelPriceFor = (model: string, seconds = modelDurationSecondsFor(model)): number =>
  times(modelUnitPriceFor(model), billingUnit(modelBillingModeFor(model)).quantity(seconds));

export const generationPriceFor = (model: string, count = 1): number => times(modelPriceFor(model), count);
