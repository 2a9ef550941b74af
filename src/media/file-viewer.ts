import { startFileViewer } from "./file-viewer-page";

startFileViewer();
// like the arrow in the head: to where the person was in the app
window.quilbaBack = async () => location.assign("/app");
