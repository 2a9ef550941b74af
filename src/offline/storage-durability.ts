import { reportFault } from "../kit/faults";
/** Whether the browser may delete the app's data by itself. */
export type StorageDurability = "persistent" | "temporary" | "unavailable";

export const storageDurabilityText: Record<StorageDurability, string> = {
  persistent:
    "Постоянное хранение разрешено браузером. Очистка данных приложения или удаление приложения всё равно удалит локальные копии.",
  temporary:
    "Постоянное хранение не подтверждено. Браузер может освободить локальные данные при нехватке места. Неотправленные черновики не являются серверной резервной копией.",
  unavailable:
    "Браузер не сообщил статус постоянного хранения. Сохранность после очистки или удаления приложения не гарантируется.",
};

/**
 * Reads the durability. With `request` it also asks for permanent storage, for which a browser may question the user.
 */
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
