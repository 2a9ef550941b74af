import { isNativeApp } from "./native-app";

// whoever has the app needs no page that praises it
if (isNativeApp()) location.replace("/login?from=android");
