// The longer programs of the documentation. Keys come from the environment only.
import { PLACEHOLDER_ORIGIN as SITE } from '../../rules/public-api.ts';

/**
 * The escaped dollar signs stay in the text for the shell, while SITE is filled in here. The :?
 * checks stop the script before its first request if a variable is unset. jq -e fails when nothing
 * matches, which leads to the message about the model or resolution. The request body goes into a
 * file so that a retry of the last command sends the same body with the same key; running the
 * whole script again would upload the image again.
 */
export const BASH = `#!/usr/bin/env bash
set -euo pipefail
: "\${API_KEY:?请设置 API_KEY}" "\${MODEL:?请设置 MODEL}" "\${RESOLUTION:?请设置 RESOLUTION}"
: "\${IDEMPOTENCY_KEY:?请设置并保存本次任务编号}"
api() { curl --fail-with-body -sS -H "Authorization: Bearer $API_KEY" "$@"; }

api '${SITE}/v1/models' -o models.json
DURATION=$(jq -e --arg model "$MODEL" --arg resolution "$RESOLUTION" \\
  '.data[] | select(.id == $model and any(.resolutions[]; .value == $resolution)) | .durations | max' models.json) ||
  { echo '模型或分辨率不在当前列表中' >&2; exit 1; }

api '${SITE}/v1/uploads/images' -F "file=@\${IMAGE_PATH:-./reference.png}" -o upload.json
IMAGE_URL=$(jq -er .url upload.json)

jq -n --arg model "$MODEL" --arg resolution "$RESOLUTION" --arg url "$IMAGE_URL" --argjson duration "$DURATION" '{
  model: $model,
  input: {prompt: "@图1 中的人物转身望向镜头", media: [{type: "reference_image", url: $url}]},
  parameters: {resolution: $resolution, ratio: "16:9", duration: $duration}
}' > create-request.json

# 重试时只重复下面这一条命令。
curl --fail-with-body -sS '${SITE}/v1/videos' \\
  -H "Authorization: Bearer $API_KEY" -H 'Content-Type: application/json' \\
  -H "Idempotency-Key: $IDEMPOTENCY_KEY" --data-binary @create-request.json`;

/**
 * The key and the request are saved before the first creation attempt, so a later run repeats the
 * same task. save writes a temporary file and then replaces the old one, so an interruption does
 * not leave half a state file. In the loop, a lost or unreadable reply is tried again after 3
 * seconds, and a 409 for a running request waits for Retry-After. An uncertain outcome or
 * retryable False saves stop_retry, which also ends later runs. Other refusals end only this run.
 * The limit of 180 seconds is checked between attempts, so a request under way can exceed it.
 */
export const PYTHON = `import json, os, sys, time, uuid
from pathlib import Path
import requests

BASE = "${SITE}"
AUTH = {"Authorization": "Bearer " + os.environ["API_KEY"]}
STATE = Path(os.environ.get("CREATE_STATE", "create-state.json"))

def save(state):
    temporary = STATE.with_name(STATE.name + ".tmp")
    temporary.write_text(json.dumps(state, indent=2))
    temporary.replace(STATE)

def call(method, path, **options):
    reply = requests.request(method, BASE + path, headers=AUTH, timeout=120, **options)
    reply.raise_for_status()
    return reply.json()

if STATE.exists():
    state = json.loads(STATE.read_text())
else:
    resolution = os.environ["RESOLUTION"]
    model = next((m for m in call("GET", "/v1/models")["data"] if m["id"] == os.environ["MODEL"]), None)
    if not model or resolution not in [tier["value"] for tier in model["resolutions"]]:
        sys.exit("模型或分辨率不在当前列表中")
    with open(os.environ.get("IMAGE_PATH", "./reference.png"), "rb") as image:
        url = call("POST", "/v1/uploads/images", files={"file": image})["url"]
    state = {"idempotency_key": str(uuid.uuid4()), "request": {
        "model": model["id"],
        "input": {"prompt": "@图1 中的人物转身望向镜头", "media": [{"type": "reference_image", "url": url}]},
        "parameters": {"resolution": resolution, "ratio": "16:9", "duration": max(model["durations"])},
    }}
    save(state)

deadline = time.monotonic() + 180
while "id" not in state:
    if state.get("stop_retry"):
        sys.exit("已停止自动创建，请凭状态文件中的追踪编号核对")
    if time.monotonic() >= deadline:
        sys.exit("创建结果仍待确认，请保留状态文件稍后再运行")
    try:
        reply = requests.post(BASE + "/v1/videos", json=state["request"], timeout=60,
                              headers={**AUTH, "Idempotency-Key": state["idempotency_key"]})
        body = reply.json()
    except (requests.RequestException, ValueError):
        time.sleep(3)
        continue
    error = body.get("error")
    code = error.get("code") if isinstance(error, dict) else body.get("code")
    if body.get("local_task_id"):
        state["local_task_id"] = body["local_task_id"]
    if reply.ok and body.get("id"):
        state["id"] = body["id"]
    elif code in ("request_state_uncertain", "idempotency_outcome_unknown") or body.get("retryable") is False:
        state["stop_retry"] = True
    elif reply.status_code == 409 and code == "request_in_progress":
        time.sleep(max(1, int(reply.headers.get("Retry-After", 3))))
    else:
        save(state)
        sys.exit(f"创建未确认（HTTP {reply.status_code}），请保留状态文件")
    save(state)

print("任务编号：", state["id"])`;

/**
 * The pause between queries grows from 2 to 4, 8 and then 15 seconds, and a longer retry_after
 * wins: with 5 the pauses are 5, 5, 8 and 15. No reply, a 429 or one of the listed server errors
 * waits at least 15 seconds and does not end the polling. A succeeded task with result_pending is
 * not finished yet and is asked for again after at least 20 seconds. Reaching the 30 minutes says
 * nothing about the task, so the error repeats its id.
 */
export const POLLING = `// 保存为 poll.mjs，在服务端运行。
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';

const { ROZUDOVU_API_KEY: key, ROZUDOVU_TASK_ID: id } = process.env;
if (!key || !id) throw new Error('请设置 ROZUDOVU_API_KEY 和 ROZUDOVU_TASK_ID');

async function finishedTask() {
  const deadline = Date.now() + 30 * 60_000;
  for (let seconds = 2; Date.now() < deadline; seconds = Math.min(15, seconds * 2)) {
    const reply = await fetch('${SITE}/v1/videos/' + encodeURIComponent(id), {
      headers: { Authorization: 'Bearer ' + key },
      signal: AbortSignal.timeout(60_000),
    }).catch(() => null);
    if (!reply || [429, 500, 502, 503, 504].includes(reply.status)) {
      await sleep(1000 * Math.max(15, Number(reply?.headers.get('retry-after')) || 0));
      continue;
    }
    if (!reply.ok) throw new Error('查询失败（HTTP ' + reply.status + '）');
    const task = await reply.json();
    if (task.status === 'failed') throw new Error(task.error || '任务失败，请核对账务');
    if (task.status === 'succeeded' && !task.result_pending) return task;
    await sleep(1000 * Math.max(task.result_pending ? 20 : seconds, task.retry_after ?? 0));
  }
  throw new Error('等待结束不代表失败，请保留任务编号继续查询：' + id);
}

const task = await finishedTask();
const video = await fetch(task.download_url || task.video_url || task.url); // 公开地址，不带 Key
if (video.status !== 200) throw new Error('下载失败（HTTP ' + video.status + '）');
await pipeline(video.body, createWriteStream('video.mp4'));`;

/**
 * CONFIRM_CREATE stands before one command and applies only to it, while the exported names also
 * reach the second command. That one therefore finds the same state file and resumes. Another task
 * needs its own state and output names. The program name must match the download name in
 * ClientLink.
 */
export const CLIENT_USAGE = `# 先在环境变量中设置 API_KEY。
export API_BASE='${SITE}'
export REQUEST_FILE=request.json CREATE_STATE=task-001.json OUTPUT_FILE=task-001.mp4

# 新建任务（会计费）
CONFIRM_CREATE=1 node davedu-api-client.mjs

# 中断后恢复同一个任务
node davedu-api-client.mjs`;
