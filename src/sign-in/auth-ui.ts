import { unheard } from "../kit/faults";
import { loadingText } from "../kit/screen-parts";
import { showWaiting } from "../kit/show-waiting";
import { startAccountPage } from "./account-page";
import { part, say } from "./login-view";

const page = part("status").parentElement as HTMLElement;

// nearly all of this page comes from the server
if (location.pathname === "/account") {
  page.ariaBusy = "true";
  say("status", loadingText);
}

void startAccountPage().finally(() => {
  page.ariaBusy = null;
  if (part("status").textContent === loadingText) say("status", "");
  showWaiting();
});
// the page can be shown without it
import("../forms/by-ear").then(({ serveByEar }) => serveByEar(), unheard);
