import { reportFault } from "../kit/faults";
/** Whether the browser may throw away what the app keeps on the device. */
export type StorageDurability = "persistent" | "temporary" | "unavailable";

export const storageDurabilityText: Record<StorageDurability, string> = {
  persistent:
    "Постоянное хранение разрешено браузером. Очистка данных приложения или удаление приложения всё равно удалит локальные копии.",
  temporary:
    "Постоянное хранение не подтверждено. Браузер может освободить локальные данные при нехватке места. Неотправленные черновики не являются серверной резервной копией.",
  unavailable:
    "Браузер не сообщил статус постоянного хранения. Сохранность после очистки или удаления приложения не гарантируется.",
};

/** Asks for permanent storage only with `request`: a browser may show the person a question. */
export async function storageDurability(
  manager: Partial<Pick<StorageManager, "persisted" | "persist">> | undefined,
  { request = false } = {},
): Promise<StorageDurability> {
  try {
    if (!manager?.persisted) return "unavailable";
    if (await manager.persisted()) return "persistent";
    if (!request) return "temporary";
    if (!manager.persist) return "unavailable";
    await manager.persist();
    return (await manager.persisted()) ? "persistent" : "temporary";
  } catch (error) {
    reportFault(error);
    return "unavailable";
  }
}
