import { unheard } from "../kit/faults";
import { showReviewShell } from "../offline/review-shell";
import { startLoginPage } from "./login-page";

startLoginPage();
showReviewShell();
// the page can be shown without it
import("../forms/by-ear").then(({ serveByEar }) => serveByEar(), unheard);
