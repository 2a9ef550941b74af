import { startFileViewer } from "./file-viewer-page";

startFileViewer();
