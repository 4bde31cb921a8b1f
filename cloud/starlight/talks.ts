// The sample production's conversations with the assistant. They contain advice on a scene, a list of shots and a picture.

interface Turn {
  question: string;
  answer: string;
  /** The picture that was made from the reply. */
  picture?: string;
}

interface Talk {
  id: string;
  /** Hours since its last reply. */
  age: number;
  /** What the user has asked the assistant to remember. */
  memory?: string;
  turns: readonly Turn[];
}

/** The latest first. */
export const TALKS: readonly Talk[] = [
  {
    ...{ id: 'starlight-ending', age: 1.4 },
    memory: '夜景只留一个光源：星星灯。对白尽量短。',
    turns: [
      {
        question: '河灯节怎么收尾？星星灯飞走以后，总觉得少一口气。',
        answer:
          '少的可能不是情节，而是**一个留在地上的东西**。灯飞走了，观众需要一样能握住的。\n\n可以试三种收法：\n\n- **留一点光**：红珠系在灯穗上，飞远后仍是红的。观众能在满天灯火里认出它。\n- **留一句话**：沈青梧问“接下来往哪儿去”，斗笠客不指方向，只说“跟着它走”。\n- **留一个空位**：最后一个镜头回到客栈檐下，账本合着，灯钩空着。\n\n我会选第一种加第二种。红珠在第一集就晃过一次，到这里刚好收回来。',
      },
      {
        question: '就用红珠。帮我把最后三个镜头排一下，总共 15 秒。',
        answer:
          '### 结尾三镜 · 15 秒\n\n1. **千盏河灯升起**（5 秒）全景缓升，塔楼倒影随水纹晃动。只有环境声。\n2. **红珠系上灯穗**（4 秒）特写，手指停一拍再松开。对白：“让它认得回来的路。”\n3. **归星**（6 秒）仰拍，灯越来越小，红点最后消失。黑场前半秒入片名。\n\n第二镜不要配乐，第三镜松手时弦乐再进，会更像“松了一口气”。',
      },
      {
        question: '画一张方形封面：河灯节湖面，千盏河灯升起，中间留出片名的位置。',
        answer: '好，画面重心放在下方三分之一，灯火往上渐疏，中央留给片名。可以直接用，也可以点开描述改几个字再生成。',
        picture: 'chat',
      },
    ],
  },
  {
    ...{ id: 'starlight-next', age: 27 },
    turns: [
      {
        question: '第二季去哪里？斗笠客和沈青梧会跟着那颗星走，给我两个方向。',
        answer:
          '两个方向，都从“跟着它走”长出来：\n\n- **大漠**：星在白天看不见，他们只能夜里赶路。同行的第三个人说，自己也在找一盏灯。\n- **海上**：星落在一艘三桅船的桅杆顶。船上的人都以为那是自己家的灯。\n\n大漠适合写“找”，海上适合写“认”。想先看画面，可以各生成一段 5 秒先导再决定。',
      },
    ],
  },
];
