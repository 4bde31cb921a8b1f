import type { ProjectReferenceDocument } from '../library/project-references.ts';
import { Failure } from '../rules/failure.ts';
import { pageFiles } from '../rules/page-files.ts';
import { isTrusted } from '../shell/addresses.ts';
import type { DesktopWindow } from '../shell/types.ts';

const READ_MS = 15_000;

/** Asks the workspace page which library assets are still used by the projects stored in the browser. */
export function createDocumentReader(options: { getWindow(): DesktopWindow | null; getOwner(): string; origin: string }) {
  const { getWindow, getOwner, origin } = options;
  return async function getProjectReferenceDocuments(owner: string): Promise<ProjectReferenceDocument[]> {
    const window = getWindow();
    if (!window || window.isDestroyed() || !isTrusted(window.url(), origin) || getOwner() !== owner) {
      throw new Failure('工作区尚未就绪');
    }
    const reading = window.run(
      '(file, owner) => import(file).then(module => module.readProjectReferenceDocuments(owner))',
      `/${pageFiles.referenceReader}`,
      owner,
    );
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Failure('项目引用读取超时')), READ_MS);
    });
    try {
      const documents = (await Promise.race([reading, late])) as ProjectReferenceDocument[];
      if (getOwner() !== owner) throw new Failure('账号已切换');
      return documents;
    } finally {
      clearTimeout(timer);
    }
  };
}
