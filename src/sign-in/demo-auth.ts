import { tellFieldRules } from "../forms/field-rules";
import { showReviewShell } from "../offline/review-shell";
import { startLoginPage } from "./login-page";

tellFieldRules();
startLoginPage();
showReviewShell();
