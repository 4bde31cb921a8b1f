// No screen uses this module.
export { vintedRozudovuOptions } from '../options.ts';
export { isVintedProvider, isVintedRozudovuCall, usesVintedRozudovuCatalog } from '../recognisers.ts';
export * from '../vinted.ts';
