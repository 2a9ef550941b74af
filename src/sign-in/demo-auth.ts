import { showReviewShell } from "../offline/review-shell";
import { startLoginPage } from "./login-page";

startLoginPage();
showReviewShell();
