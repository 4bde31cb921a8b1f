export { type PreSubmitFailure, preparationFailure, preparationStep } from './preparation.ts';
