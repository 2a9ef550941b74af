import { startFileViewer } from "./file-viewer-page";

startFileViewer();
// leads to the app, like the arrow in the head of the page
window.quilbaBack = async () => location.assign("/app");
