import { isNativeApp } from "./native-app";

// inside the app nobody needs the page that advertises it
if (isNativeApp()) location.replace("/login?from=android");
