/*
 * Sets up the download page as soon as the module loads.
 */
import { startDownloadPage } from "./download-page";

startDownloadPage();
