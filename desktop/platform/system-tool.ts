import { type SpawnOptions, spawn } from "node:child_process";

export interface ToolAnswer {
  code: number | null;
  output: string;
  problem: string;
}

/** Runs one of the system's programs to its end; null when there is no such program. */
export function runTool(
  command: string,
  args: string[],
  { env, ...options }: Pick<SpawnOptions, "env" | "signal" | "argv0"> = {},
): Promise<ToolAnswer | null> {
  return new Promise((resolve, reject) => {
    const tool = spawn(command, args, {
      env: { ...process.env, LANGUAGE: "zh_CN", ...env },
      // PowerShell ends only when its input does.
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
      ...options,
    });
    // A dialog that nobody waits for any more must not stay.
    const end = () => void tool.kill();
    process.on("exit", end);
    const answer: ToolAnswer = { code: null, output: "", problem: "" };
    // The second is said of a program that isn't there, when a folder of the search path is closed to this user.
    tool.on("error", (error: NodeJS.ErrnoException) =>
      /ENOENT|EACCES/.test(error.code ?? "") ? resolve(null) : reject(error),
    );
    tool.stdout.setEncoding("utf8").on("data", text => (answer.output += text));
    tool.stderr.setEncoding("utf8").on("data", text => (answer.problem += text));
    tool.on("close", code => {
      process.off("exit", end);
      resolve({ ...answer, code });
    });
  });
}
