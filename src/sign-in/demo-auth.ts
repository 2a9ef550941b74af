import { startLoginPage } from "./login-page";

startLoginPage();
