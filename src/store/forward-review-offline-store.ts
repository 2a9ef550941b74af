export * from "./forward-review-offline-store-second";
