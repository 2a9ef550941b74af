export const lackHeader = "x-quilba-may-lack";

/**
 * Headers of a read of something that often isn't there. The server then answers with an empty 204: browsers write every
 * 404 into the console as a fault, where nobody would find a real one any more.
 */
export const mayLack = { [lackHeader]: "1" };

/** Whether there is none. Pages without these headers, and servers that don't know them, keep to the 404. */
export const isLacking = ({ status }: Response): boolean => status === 204 || status === 404;
