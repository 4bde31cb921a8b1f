// Served as /vinted-provider.js. No page of this program loads it.
export { vintedRozudovuOptions } from '../options.ts';
export { isVintedProvider, isVintedRozudovuCall, usesVintedRozudovuCatalog } from '../recognisers.ts';
export * from '../vinted.ts';
