export * from "./catalogue.ts";
export * from "./credits.ts";
export * from "./presentation.ts";
export * from "./provider-codes.ts";
export * from "./stored-errors.ts";
