export { type Random, randomFrom } from "#shared/random.ts";
